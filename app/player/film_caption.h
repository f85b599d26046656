#pragma once

#include "platform/ui/controls/label.h"

// A few words over the film, on a backing as wide as they are, so that they can be read on snow. Without a text
// nothing is seen.
class FilmCaption : public Label {
    Q_OBJECT
  public:
    static constexpr int usualHeight = 40;

    FilmCaption(TextStyle style, QWidget* parent);
    int heightForWidth(int width) const override;
    void placeBelowCentre(const QRect& film);  // where the sign of waiting leaves room

  protected:
    void paintEvent(QPaintEvent* event) override;
};
