#include "platform/ui/screens/phone_shell.h"

#include <QStringList>

bool isInPhoneShell() {
    static const bool is = qEnvironmentVariable("XDG_CURRENT_DESKTOP").split(':').contains("Phosh");
    return is;
}
