// A card above the screen: in the middle, at the bottom, or beside what it belongs to.
#pragma once

#include "platform/ui/overlay_layer.h"
#include "platform/ui/popover.h"

class CardLayer : public OverlayLayer {
    Q_OBJECT
  public:
    // Owns `card` from now on. The size that the card wants is its sizeHint(), within the window.
    CardLayer(QWidget* window, Level level, View* card);

    View* card() const { return m_card; }
    void setAtBottom() { m_place = Place::Bottom; }
    // Beside `rect` in `from`, as long as the window is wide enough; at the bottom of a narrow one.
    void setAnchor(QWidget* from, const QRect& rect, Arrow arrow);
    void setClosesOutside(bool closes) { m_closesOutside = closes; }
    bool isAtBottom() const {
        return m_place == Place::Bottom || (m_place == Place::Beside && width() < measure::narrow);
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

    View* m_card;
    Place m_place = Place::Middle;
    QPointer<QWidget> m_from;
    QRect m_rect;
    Arrow m_arrow = Arrow::Any;
    Arrow m_pointing = Arrow::Any;  // what was possible
    QPointF m_tip;
    QRect m_target;
    double m_part = 0;
    bool m_closesOutside = false;
};
