/*
 * Lets the user type one setting and stores it on leaving. viewDidLoad() fills the field from the
 * store and remembers that text in stored_; save() compares against it and writes only a changed
 * text. Both leaving the screen and destroying it while visible lead to save(), so it has to bear
 * being called more than once.
 */
#include "app/settings/text_setting_view_controller.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/shell/settings_screen.h"
#include "platform/ui/controls/label.h"

namespace {

// The whole number that the text begins with, as far as a setting can hold it.
int leadingNumber(const QString& text) {
    qint64 number = 0;
    for (const QChar digit : text) {
        if (digit < u'0' || digit > u'9') break;
        // Capped at every step, so the 64-bit product cannot overflow however long the text is:
        // "99999999999" gives 2147483647. A dot ends the loop, so "12.5" gives 12, and an empty
        // text gives 0.
        number = std::min<qint64>(number * 10 + digit.digitValue(), std::numeric_limits<int>::max());
    }
    return int(number);
}

}  // namespace

TextSettingViewController::TextSettingViewController(const Input& input) : input_(input) {
    setTitle(input.title);
}

TextSettingViewController::~TextSettingViewController() {
    if (isVisible()) save();  // the window was closed over it
}

void TextSettingViewController::viewDidLoad() {
    setRightItems({closeButton(this)});
    field_ = new TextField(view());
    field_->setKeyboard(input_.keyboard);
    if (input_.keyboard == Keyboard::Number) {
        field_->setText(QString::number(std::max(0, SettingsStore::number(input_.key))));
        // Lets dots through; leadingNumber() cuts the text at the first one.
        field_->setFilter([](const QString& text) {
            return std::all_of(text.begin(), text.end(),
                               [](QChar letter) { return letter == u'.' || (letter >= u'0' && letter <= u'9'); });
        });
    } else {
        field_->setText(SettingsStore::text(input_.key));
        field_->setClearButton(true);
    }
    // Taken from the field, not the store, so that save() compares like with like: a stored -5 is
    // shown as 0, and leaving it untouched writes nothing.
    stored_ = field_->text();
    if (!input_.unit.isEmpty()) {
        auto* unit = new Label(input_.unit);
        unit->setColor(ColorRole::Secondary);
        field_->setTrailingView(unit);
        field_->setAlignment(Qt::AlignRight);
        field_->setSelectsOnBegin(true);
    }
    // Only leaves the screen; the storing is done in viewWillDisappear().
    connect(field_, &TextField::returned, this, [this] { goBack(); });
}

void TextSettingViewController::viewDidAppear() {
    if (input_.unit.isEmpty()) field_->beginEditing();
}

void TextSettingViewController::viewWillDisappear() {
    save();
}

void TextSettingViewController::viewDidLayout() {
    const int margin = measure::margin;
    field_->setGeometry(margin, 24, view()->width() - 2 * margin, measure::touch);
}

void TextSettingViewController::touchesEnded(const TouchEvent&) {
    field_->endEditing();
}

void TextSettingViewController::save() {
    const QString text = field_->text();
    // The exchange also records the new text, so a second call with the same text stops here.
    if (std::exchange(stored_, text) == text) return;  // a folder that it names may have moved meanwhile
    if (input_.keyboard == Keyboard::Number) {
        SettingsStore::set(input_.key, leadingNumber(text));
    } else {
        SettingsStore::set(input_.key, LibraryFiles::isBlankText(text) ? input_.whenBlank : text);
    }
}
