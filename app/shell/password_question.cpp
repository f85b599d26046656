#include "app/shell/password_question.h"

#include "app/data/passwords.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

Alert* askForRefusedPassword(const Credentials::Account& account, const QString& title, QObject* asker,
                             const std::function<void()>& goOn) {
    auto* alert =
        new Alert(title, localized("The server asks for the password of %1.").arg(account.user + u'@' + account.host),
                  {localized("Cancel"), localized("Connect")});
    alert->addField(localized("Password"), true);
    QObject::connect(alert, &Alert::answered, asker, [alert, account, goOn](int button) {
        if (button != 1) return;
        Passwords::answerRefusal(account, alert->fieldText(0));
        goOn();
    });
    alert->show();
    return alert;
}
