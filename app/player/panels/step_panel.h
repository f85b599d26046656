#pragma once

#include "platform/ui/controls/button.h"
#include "platform/ui/controls/label.h"

// A small panel over the film that nudges one value: four steps around it, and a way to close. To the left it goes
// down, and a double arrow takes ten steps at once.
class StepPanel : public FilmPanel {
    Q_OBJECT
  public:
    StepPanel(const QString& name, double oneStep, QWidget* parent);

    void setValueText(const QString& text);
    Button* step(int index) const { return steps_[index]; }

    QSize sizeHint() const override { return {300, 50}; }

  signals:
    void stepped(double step);
    void closed();

  protected:
    void layoutChildren() override;

  private:
    Button* steps_[4];
    Button* close_;
    Label* name_;
    Label* value_;
};
