/*
 * Shows a passcode field and runs a callback once the typed text matches. Two paths lead to
 * check(): a delayed one after each edit, which fails silently, and the return key, which reports
 * a wrong passcode. A match takes the callback out of its member, dismisses the screen and then
 * calls it.
 */
#include "app/shell/passcode_gate_view_controller.h"

#include <QKeyEvent>

#include "app/shell/passcode_form.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"

// Wrapped to fit the folder callback's signature, so check() can serve both kinds; the pass is
// dropped.
PasscodeGateViewController::PasscodeGateViewController(std::function<void()> unlocked)
    : what_(PasscodeOf::application), unlocked_([=](const FolderPass&) { unlocked(); }) {}

PasscodeGateViewController::PasscodeGateViewController(std::function<void(const FolderPass& pass)> unlocked,
                                                       const QString& title)
    : what_(PasscodeOf::folders), unlocked_(std::move(unlocked)), title_(title) {}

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
        // After a successful check() the screen is already being dismissed, so neither message nor
        // focus may follow.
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
    // The key still counts as handled, so a locked application swallows it.
    if (what_ != PasscodeOf::application) dismiss();  // there is no way round that one
    return true;
}

bool PasscodeGateViewController::check() {
    // Return may arrive while a delayed check is pending; the same text needn't be checked twice.
    delayed_.cancel("check");
    if (!unlocked_ || !Passcodes::matches(what_, field_->text())) return false;
    // With the member emptied, a later check() stops at its first test, so the callback runs at
    // most once.
    const auto unlocked = std::exchange(unlocked_, nullptr);
    dismiss();
    unlocked(what_ == PasscodeOf::folders ? FolderPass(Passcodes::stored(what_)) : FolderPass());
    return true;
}
