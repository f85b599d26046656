/*
 * Lays out a text field with a Save button and takes the name through a round of saving. A tap on
 * Save locks the form and calls the subclass's save(), which answers through saved(): an empty
 * problem closes the form, any other is shown and the form unlocked for another try.
 */
#include "app/library/name_form_view_controller.h"

#include <QLineEdit>

#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr int aroundField = 20;

}  // namespace

NameFormViewController::NameFormViewController(const QString& title, const QString& oldName) : oldName_(oldName) {
    setTitle(title);
    setPreferredSize({400, measure::touch + 2 * aroundField});
}

void NameFormViewController::viewDidLoad() {
    if (navigationController()->root() == this) {
        auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
        connect(cancel, &Button::tapped, this, &NameFormViewController::close);
        setLeftItems({cancel});
    }
    save_ = new Button(localized("Save"), ButtonStyle::Bar);
    save_->setEnabled(false);
    connect(save_, &Button::tapped, this, [this] {
        // Before save(), which may call saved() at once: locking afterwards would undo its
        // unlocking.
        setWaiting(true);
        save(newName_->text());
    });
    setRightItems({save_});

    newName_ = new TextField(view());
    newName_->setText(oldName_);
    newName_->setClearButton(true);
    connect(newName_, &TextField::edited, this, [this](const QString& name) { save_->setEnabled(isPossible(name)); });
    connect(newName_, &TextField::returned, this, [this] { save_->click(); });
}

void NameFormViewController::viewDidAppear() {
    newName_->beginEditing();
    newName_->input()->setSelection(0, int(replaceable()));
}

void NameFormViewController::viewDidLayout() {
    // Above the keyboard of a phone held sideways there is hardly room for more than the field.
    const int top = std::clamp((view()->height() - measure::touch) / 2, 0, aroundField);
    // A view 24 higher than the field puts it at 12; one 100 higher would give 50, held to 20; a
    // lower view gives 0.
    newName_->setGeometry(measure::margin, top, view()->width() - 2 * measure::margin, measure::touch);
}

// A disk may take its time.
void NameFormViewController::setWaiting(bool isWaiting) {
    // The field is read-only while waiting, so the name is still the one isPossible() passed, and
    // Save can come back on without asking again.
    save_->setEnabled(!isWaiting);
    newName_->input()->setReadOnly(isWaiting);
}

void NameFormViewController::saved(const QString& problem) {
    if (problem.isEmpty()) return close();
    setWaiting(false);
    auto* alert = new Alert({}, problem, {localized("OK")});
    connect(alert, &Alert::closed, newName_, &TextField::beginEditing);
    alert->show(view());
}

void NameFormViewController::close() {
    // As the root, the form takes its whole navigation controller away with it; pushed, it only
    // steps back.
    const NavigationController* navigation = navigationController();
    navigation && navigation->root() == this ? dismiss() : goBack();
}
