/*
 * Shows an alert with fields for user and password and passes on what was typed if the user
 * confirms it.
 */
#include "app/network/login_alert.h"

#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"

Alert* askForLogin(QObject* owner, const QString& title, const QString& message, const QString& user,
                   std::function<void(const Login&)> take) {
    auto* alert = new Alert(title, message, {localized("Cancel"), localized("Connect")});
    TextField* userField = alert->addField(localized("Username"));
    TextField* passwordField = alert->addField(localized("Password"), true);
    userField->setText(user);
    QObject::connect(alert, &Alert::answered, owner, [alert, take](int button) {
        // Button 0 is Cancel and leaves take uncalled.
        if (button == 1) take({alert->fieldText(0), alert->fieldText(1)});
    });
    alert->show();
    // With a known user only the password is left to type.
    if (!user.isEmpty() && alert->isVisible()) passwordField->beginEditing();
    return alert;
}
