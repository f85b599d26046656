#pragma once

#include "platform/ui/controls/icon.h"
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

    const QString& title() const { return title_; }
    void setTitle(const QString& title);
    const Icon& icon() const { return icon_; }
    void setIcon(const Icon& icon);
    void setStyle(ButtonStyle style);
    void setIconSize(int size);  // 24 by default
    void setFont(const QFont& font);
    void setColor(const ThemeColor& color);
    void setStacked(bool stacked);  // icon above the title, as in menus at the side or the bottom
    void setRepeats(bool repeats) { repeats_ = repeats; }  // as long as a key is held on it; others are tapped once
    bool isActive() const { return active_; }
    void setActive(bool active);  // shown in the accent: this is on, or this is where you are
    bool isPressed() const { return pressed_; }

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

    QString title_;
    Icon icon_;
    int iconSize_ = measure::icon;
    ButtonStyle style_;
    ThemeColor color_ = QColor();
    bool stacked_ = false;
    bool repeats_ = false;
    bool active_ = false;
    bool pressed_ = false;
    bool down_ = false;
};
