/*
 * Asks for the passcode that is set, or for a new one twice if there is none; which of the two is
 * settled once, in the constructor. Both ways end in confirm(), which calls confirmed_ and goes
 * back only after a match or a successful save. Otherwise the screen stays as it is, and a message
 * shown there goes with the next edit.
 */
#include "app/shell/passcode_change_view_controller.h"

#include "app/shell/passcode_form.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"

PasscodeChangeViewController::PasscodeChangeViewController(PasscodeOf what, std::function<void()> confirmed)
    : what_(what), confirmed_(std::move(confirmed)), isNew_(!Passcodes::isSet(what)) {
    setTitle(localized("Passcode"));
}

void PasscodeChangeViewController::viewDidLoad() {
    const bool application = what_ == PasscodeOf::application;
    QString title = application ? localized("Enter the passcode of Vesmira") : localized("Enter the folder passcode");
    if (isNew_) {
        title = application ? localized("Choose a passcode for Vesmira")
                            : localized("Choose one passcode for all locked folders");
    }
    form_ = new PasscodeForm(title, view());
    first_ = form_->addField(localized("Passcode"));
    connect(first_, &TextField::edited, this, [this] { form_->setMessage({}); });
    if (isNew_) {
        second_ = form_->addField(localized("Repeat the passcode"));
        connect(second_, &TextField::edited, this, [this] { form_->setMessage({}); });
        connect(first_, &TextField::returned, second_, &TextField::beginEditing);
    }
    // Return in the last field confirms; with two fields, the first passes the keyboard on to the
    // second.
    connect(isNew_ ? second_ : first_, &TextField::returned, this, &PasscodeChangeViewController::confirm);
    connect(form_->addButton(localized("OK"), true), &Button::tapped, this, &PasscodeChangeViewController::confirm);
}

void PasscodeChangeViewController::viewDidAppear() {
    first_->beginEditing();
}

void PasscodeChangeViewController::viewDidLayout() {
    form_->setGeometry(view()->rect());
}

void PasscodeChangeViewController::askAgain(TextField* field, const QString& why) {
    form_->setMessage(why);
    field->beginEditing();
    // Selected, so that typing replaces the wrong text.
    field->selectAll();
}

void PasscodeChangeViewController::confirm() {
    const QString passcode = first_->text();
    // An empty passcode is neither saved nor compared.
    if (passcode.isEmpty()) return first_->beginEditing();
    if (isNew_) {
        if (second_->text() != passcode) return askAgain(second_, localized("The two aren't the same."));
        if (!Passcodes::set(what_, passcode)) return form_->setMessage(localized("The passcode couldn't be saved."));
    } else if (!Passcodes::matches(what_, passcode)) {
        return askAgain(first_, localized("That isn't the passcode."));
    }
    // May be empty, as it is by default, and calling an empty function would throw.
    if (confirmed_) confirmed_();
    goBack();
}
