#include "platform/ui/accessibility.h"

#include <QAccessibleWidget>
#include <vector>

#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/slider.h"
#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/tables/table_view.h"

namespace {

// A control of which the name and the description are those of its widget. What is covered isn't there for anybody: it
// may lie behind a lock.
template <class Control>
class ControlInterface : public QAccessibleWidget {
  public:
    ControlInterface(Control* control, QAccessible::Role role) : QAccessibleWidget(control, role), control_(control) {}

    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.invisible = state.invisible || isCovered();
        return state;
    }
    QString text(QAccessible::Text kind) const override {
        return isCovered() ? QString() : QAccessibleWidget::text(kind);
    }
    void doAction(const QString& name) override {
        if (!isCovered()) QAccessibleWidget::doAction(name);
    }

  protected:
    bool isCovered() const { return !control_->isWindow() && OverlayLayer::isCovered(control_); }

    Control* control_;
};

// Everything that one can press.
template <class Control>
class PressInterface : public ControlInterface<Control> {
  public:
    using ControlInterface<Control>::ControlInterface;

    QStringList actionNames() const override { return {QAccessibleActionInterface::pressAction()}; }
    void doAction(const QString& name) override {
        if (name == QAccessibleActionInterface::pressAction() && !this->isCovered()) press();
    }
    virtual void press() = 0;
};

class ButtonInterface : public PressInterface<Button> {
  public:
    explicit ButtonInterface(Button* button) : PressInterface(button, QAccessible::Button) {}
    void press() override { control_->click(); }
    QAccessible::State state() const override {
        QAccessible::State state = PressInterface::state();
        state.pressed = control_->isPressed();
        state.selected = control_->isActive();
        return state;
    }
};

class SwitchInterface : public PressInterface<SwitchControl> {
  public:
    explicit SwitchInterface(SwitchControl* control) : PressInterface(control, QAccessible::CheckBox) {}
    void press() override { control_->toggle(); }
    QString text(QAccessible::Text kind) const override {
        // In a row it goes by the row's name.
        const QString own = PressInterface::text(kind);
        const bool isNameless = own.isEmpty() && kind == QAccessible::Name && !isCovered();
        return isNameless ? control_->parentWidget()->accessibleName() : own;
    }
    QAccessible::State state() const override {
        QAccessible::State state = PressInterface::state();
        state.checkable = true;
        state.checked = control_->isOn();
        return state;
    }
};

class RowInterface : public PressInterface<TableCell> {
  public:
    explicit RowInterface(TableCell* cell) : PressInterface(cell, QAccessible::ListItem) {}
    void press() override {
        auto* table = qobject_cast<TableView*>(control_->parentWidget());
        const auto row = table ? table->rowOf(control_) : std::nullopt;
        if (row) table->tap(*row);
    }
    QAccessible::State state() const override {
        QAccessible::State state = PressInterface::state();
        state.focusable = true;
        state.focused = control_->hasFrame();
        state.selectable = true;
        state.selected = control_->isHighlighted();
        state.checkable = control_->accessory() == Accessory::Check || control_->accessory() == Accessory::Mark;
        state.checked = state.checkable && control_->isChecked();
        return state;
    }
};

// Goes by the title of the screen on it, or else by what it says or asks.
class LayerInterface : public ControlInterface<OverlayLayer> {
  public:
    explicit LayerInterface(OverlayLayer* layer)
        : ControlInterface(
              layer, layer->level() == OverlayLayer::Level::Notice ? QAccessible::Notification : QAccessible::Dialog) {}
    QString text(QAccessible::Text kind) const override {
        if (isCovered()) return {};
        bool hasScreen = false;
        QStringList texts;
        for (const View* view : control_->findChildren<View*>()) {
            if (!view->isVisible()) continue;
            const auto* label = qobject_cast<const Label*>(view);
            const QString text = view->controller() ? view->controller()->title() : label ? label->text() : QString();
            hasScreen = hasScreen || view->controller();
            if (!text.isEmpty() && (view->controller() || !hasScreen)) texts.append(text);
            if (hasScreen && !texts.isEmpty()) break;
        }
        if (kind == QAccessible::Name) return texts.value(0);
        return kind == QAccessible::Description ? texts.mid(1).join('\n') : QString();
    }
};

class SliderInterface : public ControlInterface<Slider>, public QAccessibleValueInterface {
  public:
    explicit SliderInterface(Slider* slider) : ControlInterface(slider, QAccessible::Slider) {}
    void* interface_cast(QAccessible::InterfaceType type) override {
        return type == QAccessible::ValueInterface ? static_cast<QAccessibleValueInterface*>(this)
                                                   : QAccessibleWidget::interface_cast(type);
    }
    QVariant currentValue() const override { return control_->value(); }
    QVariant minimumValue() const override { return control_->minimum(); }
    QVariant maximumValue() const override { return control_->maximum(); }
    QVariant minimumStepSize() const override { return 0; }
    void setCurrentValue(const QVariant& value) override {
        if (!isCovered()) control_->choose(value.toDouble());
    }
};

// One of several titles that are painted side by side.
class SegmentInterface : public QAccessibleInterface, public QAccessibleActionInterface {
  public:
    SegmentInterface(SegmentedControl* control, int index) : control_(control), index_(index) {}

    bool isValid() const override { return control_ && index_ < control_->count(); }
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(control_); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QAccessible::Role role() const override { return QAccessible::RadioButton; }
    void setText(QAccessible::Text, const QString&) override {}
    QString text(QAccessible::Text kind) const override {
        if (!isValid() || OverlayLayer::isCovered(control_)) return {};
        if (kind == QAccessible::Name) return control_->accessibleTitle(index_);
        return kind == QAccessible::Description ? control_->accessibleHint(index_) : QString();
    }
    QRect rect() const override {
        if (!isValid()) return {};
        const QRect place = control_->segmentRect(index_);
        return {control_->mapToGlobal(place.topLeft()), place.size()};
    }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.checkable = true;
        state.checked = isValid() && control_->selected() == index_;
        state.disabled = !isValid() || !control_->isEnabled();
        state.invisible = !isValid() || !control_->isVisible() || OverlayLayer::isCovered(control_);
        return state;
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
    }
    QStringList actionNames() const override { return {pressAction()}; }
    void doAction(const QString& name) override {
        if (isValid() && name == pressAction() && !OverlayLayer::isCovered(control_)) control_->tap(index_);
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

  private:
    QPointer<SegmentedControl> control_;
    int index_;
};

class SegmentsInterface : public ControlInterface<SegmentedControl> {
  public:
    explicit SegmentsInterface(SegmentedControl* control) : ControlInterface(control, QAccessible::Grouping) {}
    ~SegmentsInterface() override {
        for (QAccessible::Id id : segments_) QAccessible::deleteAccessibleInterface(id);
    }
    int childCount() const override { return control_->count(); }
    QAccessibleInterface* child(int index) const override {
        while (int(segments_.size()) < control_->count()) {
            segments_.push_back(
                QAccessible::registerAccessibleInterface(new SegmentInterface(control_, int(segments_.size()))));
        }
        return index >= 0 && index < childCount() ? QAccessible::accessibleInterface(segments_[index]) : nullptr;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        for (int index = 0; index < childCount(); ++index) {
            if (child(index)->rect().contains(x, y)) return child(index);
        }
        return nullptr;
    }

  private:
    mutable std::vector<QAccessible::Id> segments_;
};

QAccessibleInterface* makeInterface(const QString&, QObject* object) {
    if (auto* button = qobject_cast<Button*>(object)) return new ButtonInterface(button);
    if (auto* control = qobject_cast<SwitchControl*>(object)) return new SwitchInterface(control);
    if (auto* slider = qobject_cast<Slider*>(object)) return new SliderInterface(slider);
    if (auto* control = qobject_cast<SegmentedControl*>(object)) return new SegmentsInterface(control);
    if (auto* cell = qobject_cast<TableCell*>(object)) return new RowInterface(cell);
    if (auto* layer = qobject_cast<OverlayLayer*>(object)) return new LayerInterface(layer);
    auto* view = qobject_cast<View*>(object);
    if (!view) return nullptr;
    QAccessible::Role role = QAccessible::Client;
    if (qobject_cast<AppWindow*>(view)) role = QAccessible::Window;
    if (qobject_cast<Label*>(view)) role = QAccessible::StaticText;
    if (qobject_cast<TableView*>(view)) role = QAccessible::List;
    if (qobject_cast<ProgressBar*>(view)) role = QAccessible::ProgressBar;
    return new ControlInterface(view, role);
}

}  // namespace

void installAccessibility() {
    static const bool installed = (QAccessible::installFactory(makeInterface), true);
    (void)installed;
}
