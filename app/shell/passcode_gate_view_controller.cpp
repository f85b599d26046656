#include "app/shell/passcode_gate_view_controller.h"

#include <QKeyEvent>

#include "app/shell/passcode_form.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/app_window.h"

PasscodeGateViewController::PasscodeGateViewController(PasscodeOf what, std::function<void()> unlocked,
                                                       const QString& title)
    : what_(what), unlocked_(std::move(unlocked)), title_(title) {}

PasscodeGateViewController::PasscodeGateViewController(std::function<void()> unlocked)
    : PasscodeGateViewController(PasscodeOf::application, std::move(unlocked)) {}

PasscodeGateViewController::PasscodeGateViewController(const QString& folderName)
    : PasscodeGateViewController(PasscodeOf::folders, [folderName] {
          NotificationCenter::defaultCenter().post("PasswordEnter", {{"UnlockFolderNameKey", folderName}});
      }) {}

void PasscodeGateViewController::viewDidLoad() {
    view()->setBackground(ColorRole::Background);
    const bool application = what_ == PasscodeOf::application;
    const QString locked = application ? localized("Vesmira is locked") : localized("This folder is locked");
    form_ = new PasscodeForm(title_.isEmpty() ? locked : title_, view());
    field_ = form_->addField(localized("Passcode"));
    connect(field_, &TextField::edited, this, [this] {
        form_->setMessage({});
        // Checking takes time on purpose; it mustn't get into the way of typing.
        constexpr int pause = 150;
        delayed_.after(pause, "check", [this] { check(); });
    });
    connect(field_, &TextField::returned, this, [this] {
        if (field_->text().isEmpty() || check()) return;
        form_->setMessage(localized("That isn't the passcode."));
        field_->beginEditing();
        field_->selectAll();
    });
    if (!application) {
        Button* cancel = form_->addButton(localized("Cancel"));
        connect(cancel, &Button::tapped, this, [this] { dismiss(); });
    }
}

void PasscodeGateViewController::viewDidLayout() {
    form_->setGeometry(view()->rect());
}

void PasscodeGateViewController::viewDidAppear() {
    field_->beginEditing();
}

bool PasscodeGateViewController::keyPressed(QKeyEvent* event) {
    if (event->key() != Qt::Key_Escape && event->key() != Qt::Key_Back) return false;
    if (what_ != PasscodeOf::application) dismiss();  // there is no way round that one
    return true;
}

bool PasscodeGateViewController::check() {
    delayed_.cancel("check");
    if (!unlocked_ || !Passcodes::matches(what_, field_->text())) return false;
    const std::function<void()> unlocked = std::exchange(unlocked_, nullptr);
    dismiss();
    unlocked();
    return true;
}

void openWithPasscode(bool isGuarded, std::function<void()> open, const QString& title) {
    if (!isGuarded) return open();
    AppWindow::main()->root()->present(new PasscodeGateViewController(PasscodeOf::folders, std::move(open), title));
}

void openTransferWithPasscode(std::function<void()> open) {
    openWithPasscode(!Passcodes::guarded().isEmpty(), std::move(open),
                     localized("WiFi Transfer shows locked folders too"));
}
