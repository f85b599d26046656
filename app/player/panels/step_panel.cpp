#include "app/player/panels/step_panel.h"

#include <algorithm>

#include "platform/foundation/localization.h"

namespace {

constexpr int valueWidth = 72;  // at least

}  // namespace

StepPanel::StepPanel(const QString& name, double oneStep, QWidget* parent)
    : FilmPanel(parent), name_(new Label(name, TextStyle::Caption, this)), value_(new Label({}, TextStyle::Row, this)) {
    const struct {
        const char* title;
        double step;
    } steps[] = {{"<", -oneStep}, {"<<", -10 * oneStep}, {">>", 10 * oneStep}, {">", oneStep}};
    for (int i = 0; i < 4; ++i) {
        const double step = steps[i].step;
        steps_[i] = new Button(steps[i].title, ButtonStyle::Plain, this);
        steps_[i]->setRepeats(true);
        steps_[i]->setAccessibleName(QString("%1 %2").arg(name).arg(step));
        connect(steps_[i], &Button::tapped, this, [this, step] { emit stepped(step); });
    }
    close_ = new Button("close", localized("Close"), ButtonStyle::Plain, this);
    close_->setIconSize(16);
    connect(close_, &Button::tapped, this, [this] {
        hide();
        emit closed();
    });
    name_->setAlignment(Qt::AlignCenter);
    name_->setColor(ColorRole::Secondary);
    value_->setAlignment(Qt::AlignCenter);
    value_->setTabular(true);
    hide();
}

void StepPanel::setValueText(const QString& text) {
    value_->setText(text);
}

void StepPanel::layoutChildren() {
    const int buttonWidth = std::min(measure::touch, (width() - valueWidth) / 5), right = width() - buttonWidth;
    close_->setGeometry(right, 0, buttonWidth, height());
    steps_[0]->setGeometry(0, 0, buttonWidth, height());
    steps_[1]->setGeometry(buttonWidth, 0, buttonWidth, height());
    steps_[2]->setGeometry(right - 2 * buttonWidth, 0, buttonWidth, height());
    steps_[3]->setGeometry(right - buttonWidth, 0, buttonWidth, height());
    const QRect middle(2 * buttonWidth, 0, right - 4 * buttonWidth, height());
    name_->setGeometry(middle.adjusted(-8, 4, 8, -30));  // above the arrows
    value_->setGeometry(middle.adjusted(0, 18, 0, -4));
}
