// A card above the screen: in the middle, at the bottom, or beside what it belongs to.
#pragma once

#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/layers/popover.h"

class CardLayer : public OverlayLayer {
    Q_OBJECT
  public:
    // Owns `card` from now on. The size that the card wants is its sizeHint(), within the window.
    CardLayer(QWidget* window, Level level, View* card);

    View* card() const { return card_; }
    void setAtBottom() { place_ = Place::Bottom; }
    // Beside `rect` in `from`, as long as the window is wide enough; at the bottom of a narrow one.
    void setAnchor(QWidget* from, const QRect& rect, Arrow arrow);
    void setClosesOutside(bool closes) { closesOutside_ = closes; }
    bool isAtBottom() const {
        return place_ == Place::Bottom || (place_ == Place::Beside && width() < measure::narrow);
    }
    void settle(double part) { appear(part); }

    std::function<void()> refused;    // Escape, or a tap outside if that closes it
    std::function<void()> confirmed;  // the Return key

  protected:
    void layoutChildren() override;
    void appear(double part) override;
    void escape() override;
    void touchedOutside() override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

  private:
    enum class Place { Middle, Bottom, Beside };
    void placeBeside(const QSize& size);

    View* card_;
    Place place_ = Place::Middle;
    QPointer<QWidget> from_;
    QRect rect_;
    Arrow arrow_ = Arrow::Any;
    Arrow pointing_ = Arrow::Any;  // what was possible
    QPointF tip_;
    QRect target_;
    double part_ = 0;
    bool closesOutside_ = false;
};
