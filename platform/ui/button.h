#pragma once

#include "platform/ui/icon.h"
#include "platform/ui/view.h"

// Plain: text or icon alone. Bar: the same in the accent, for navigation bars. Raised: a quiet filled button.
// Filled: the one thing to do here. Danger: what can't be undone.
enum class ButtonStyle { Plain, Bar, Raised, Filled, Danger };

// Something to tap, at least 44 by 44 points for the finger, whatever it looks like. Works from the keyboard too.
class Button : public View {
    Q_OBJECT
  public:
    explicit Button(const QString& title, ButtonStyle style = ButtonStyle::Plain, QWidget* parent = nullptr);
    // An icon needs a name for those who can't see it.
    Button(const Icon& icon, const QString& accessibleName, ButtonStyle style = ButtonStyle::Plain,
           QWidget* parent = nullptr);

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    const Icon& icon() const { return m_icon; }
    void setIcon(const Icon& icon);
    void setStyle(ButtonStyle style);
    void setIconSize(int size);  // 24 by default
    void setFont(const QFont& font);
    void setColor(const ThemeColor& color);
    void setStacked(bool stacked);  // icon above the title, as in menus at the side or the bottom
    bool isActive() const { return m_active; }
    void setActive(bool active);  // shown in the accent: this is on, or this is where you are
    bool isPressed() const { return m_pressed; }
    QPointF lastTouch() const { return m_lastTouch; }  // where the finger came down, in the button

    void click();  // as if tapped; nothing while disabled

    QSize sizeHint() const override;

  signals:
    void tapped();
    void pressed();
    void released(bool inside);

  protected:
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

  private:
    void setPressed(bool pressed);

    QString m_title;
    Icon m_icon;
    int m_iconSize = measure::icon;
    ButtonStyle m_style;
    ThemeColor m_color = QColor();
    bool m_stacked = false;
    bool m_active = false;
    bool m_pressed = false;
    bool m_down = false;
    QPointF m_lastTouch;
};
