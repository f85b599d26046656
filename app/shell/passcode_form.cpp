/*
 * Sets a lock, a title, fields, a message and buttons below each other in a centred column. Fields
 * and buttons keep the order in which they were added; the caller gets them back to connect them,
 * while the form owns and places them. A new message and the start of typing both ask for a new
 * layout, since they change heights or what has to be in sight.
 */
#include "app/shell/passcode_form.h"

#include "app/shell/window_shape.h"
#include "platform/ui/controls/button.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/text_field.h"

namespace {

constexpr int formWidth = 320, lockSize = 40;

}  // namespace

PasscodeForm::PasscodeForm(const QString& title, QWidget* parent) : View(parent) {
    auto* lock = new ImageView(this);
    lock->setIcon("lock", ColorRole::Accent);
    lock_ = lock;
    title_ = new Label(title, TextStyle::Title, this);
    title_->setAlignment(Qt::AlignCenter);
    title_->setLines(0);
    message_ = new Label({}, TextStyle::Detail, this);
    message_->setAlignment(Qt::AlignCenter);
    message_->setLines(0);
    message_->setColor(ColorRole::Warning);
}

TextField* PasscodeForm::addField(const QString& placeholder) {
    auto* field = new TextField(this);
    field->setSecure(true);
    field->setKeyboard(Keyboard::Name);
    field->setPlaceholder(placeholder);  // not centred: Qt would hide it while the field has the keyboard
    connect(field, &TextField::began, this, &PasscodeForm::setNeedsLayout);
    fields_.append(field);
    return field;
}

Button* PasscodeForm::addButton(const QString& title, bool important) {
    auto* button = new Button(title, important ? ButtonStyle::Filled : ButtonStyle::Plain, this);
    buttons_.append(button);
    return button;
}

void PasscodeForm::setMessage(const QString& message) {
    message_->setText(message);
    setNeedsLayout();
}

const QString& PasscodeForm::message() const {
    return message_->text();
}

void PasscodeForm::layoutChildren() {
    const int wide = std::min(formWidth, width() - 2 * measure::margin), left = (width() - wide) / 2;
    // Above the middle, where an on-screen keyboard leaves it in sight.
    const bool low = isInLowWindow(this);
    int top = low ? measure::margin : std::max(measure::margin, height() / 5);
    // Each call moves top down, so the order of the calls is the order on screen.
    const auto place = [&](QWidget* widget, int height, int gap) {
        widget->setGeometry(left, top, wide, height);
        top += height + gap;
    };
    lock_->setVisible(!low);
    // Without the lock, all below it gains 40 + 16 = 56.
    if (!low) place(lock_, lockSize, 16);
    place(title_, title_->heightForWidth(wide), low ? 12 : 24);
    for (TextField* field : fields_) place(field, measure::touch, 12);
    // Keeps room for a line even while empty, so that a short message doesn't push the buttons
    // down.
    place(message_, std::max(20, message_->heightForWidth(wide)), 12);
    for (Button* button : buttons_) place(button, measure::touch, 8);
    // Above the keyboard of a phone held sideways there is hardly room for more than the field that is typed into.
    const auto typed = std::ranges::find_if(fields_, &TextField::isEditing);
    // In a height of 200, a field that ends at 230 gives 230 + 8 - 200 = 38, and everything moves
    // up by that. The next layout sets all places from the top again, so shifts don't add up.
    const int hidden = typed == fields_.end() ? 0 : (*typed)->geometry().bottom() + 8 - height();
    if (hidden <= 0) return;
    for (QWidget* child : findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
        child->move(child->x(), child->y() - hidden);
}
