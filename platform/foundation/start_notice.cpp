#include "platform/foundation/start_notice.h"

#include <private/qtx11extras_p.h>

void countAsTouched() {
    if (QX11Info::isPlatformX11()) QX11Info::setAppTime(QX11Info::getTimestamp());
}
