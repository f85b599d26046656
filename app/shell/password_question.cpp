/*
 * Decides whether an address can be opened at once, needs a password from the user or has to wait
 * for a lookup of the kept one. The lookup runs in the background behind an OpeningWait, and its
 * result leads either to opening or to the question. A typed password is recorded before opening
 * goes on.
 */
#include "app/shell/password_question.h"

#include <QCoreApplication>
#include <QPointer>

#include "app/data/passwords.h"
#include "app/shell/opening_wait.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

Alert* askForRefusedPassword(const Credentials::Account& account, const QString& title, QObject* asker,
                             const std::function<void()>& goOn) {
    auto* alert =
        new Alert(title, localized("The server asks for the password of %1.").arg(account.user + u'@' + account.host),
                  {localized("Cancel"), localized("Connect")});
    alert->addField(localized("Password"), true);
    QObject::connect(alert, &Alert::answered, asker, [alert, account, goOn](int button) {
        // Buttons count from 0 in the order given above, so 1 is Connect; after Cancel, goOn never
        // runs.
        if (button != 1) return;
        Passwords::answerRefusal(account, alert->fieldText(0));
        goOn();
    });
    alert->show();
    return alert;
}

void openWithPassword(const QString& address, const QString& title, const std::function<void()>& open) {
    static QPointer<OpeningWait> last;
    static auto& answered = *new QList<Credentials::Account>;  // some have no password, and say so once
    // Comes before every return, so even an address that opens at once ends the wait of an earlier
    // one.
    delete last;
    if (!Passwords::isMissingIn(address)) return open();
    const Credentials::Account account = Passwords::accountOf(address);
    const auto ask = [=] {
        askForRefusedPassword(account, title, qApp, [=] {
            answered.append(account);
            open();
        });
    };
    // Tested before the list of answered accounts, so one that is refused again after an answer is
    // asked again.
    if (Passwords::isRefused(account, address)) return ask();
    const bool mayNeedNone = account.user == u"anonymous" || account.scheme.startsWith(u"http");
    if (mayNeedNone || answered.contains(account)) return open();
    last = new OpeningWait;
    runInBackground(
        last, [account] { return Passwords::find(account).has_value(); },
        [ask, open](bool isKept) {
            last->end();
            isKept ? open() : ask();
        });
}
