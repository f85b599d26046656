// The rectangle that everything on screen is made of.
#pragma once

#include <QPointer>
#include <QWidget>
#include <functional>
#include <optional>

#include "platform/ui/theme.h"
#include "platform/ui/touch/touch.h"

class GestureRecognizer;
class ViewController;

// Views are ordinary widgets: geometry(), show(), raise(), layouts and accessibleName() work as always, and a parent
// deletes its children. They take touches instead of mouse events. A touch goes to the deepest view under the finger
// and stays with it; a view that doesn't handle it passes it to its controller and on to its parent.
// Plain widgets inside a view (a video surface) leave their touches to the view around them.
class View : public QWidget {
    Q_OBJECT
  public:
    explicit View(QWidget* parent = nullptr);
    ~View() override;

    void setBackground(const ThemeColor& color);
    void setCornerRadius(int radius);
    int cornerRadius() const { return cornerRadius_; }
    // Cuts the corners off everything in it, for what lies on a rounded card. After each change of size.
    void clipToRadius(int radius);
    void setBorder(const ThemeColor& color, double width = 1);

    // Colours for this view and everything in it, instead of the theme's.
    void setColors(const std::optional<Palette>& colors);
    const std::optional<Palette>& colors() const { return colors_; }

    double opacity() const { return opacity_; }
    void setOpacity(double opacity);

    // Touches that nothing inside handles end here instead of reaching the screen behind (panels over a film).
    void setAbsorbsTouches(bool absorbs) { absorbsTouches_ = absorbs; }
    // A touch passes through this view to what lies behind it. Children still get theirs.
    void setTouchThrough(bool through) { touchThrough_ = through; }
    bool isTouchThrough() const { return touchThrough_; }

    // For what is on its way out, while its picture is still seen: fingers, those that are on it already included, the
    // wheel and the keyboard have no more effect on it or on anything in it.
    void setLeaving(bool leaving);
    bool isLeaving() const { return leaving_; }

    void setNeedsLayout();  // places the children anew, soon and once

    ViewController* controller() const;  // the one that this is the view of, or null

  signals:
    void resized();

  protected:
    virtual void touchesBegan(const TouchEvent& event);
    virtual void touchesMoved(const TouchEvent& event);
    virtual void touchesEnded(const TouchEvent& event);
    // A recognizer took the fingers over (a list began to scroll), or the system did. By default as if ended outside.
    virtual void touchesCancelled(const TouchEvent& event);
    // True while a recognizer further out must not take the fingers over (a slider that is held).
    virtual bool holdsTouches() const { return false; }

    // It has the keyboard, and the keyboard is what is used: time to show where one is.
    bool showsFocus() const;

    // Places the children. Runs after each change of size and after setNeedsLayout().
    virtual void layoutChildren() {}

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

  private:
    friend class TouchRouter;
    friend class GestureRecognizer;
    friend class ViewController;

    enum class Phase { Began, Moved, Ended, Cancelled };
    void deliver(Phase phase, const TouchEvent& event);
    void passOn(Phase phase, const TouchEvent& event);
    void passToParent(Phase phase, const TouchEvent& event);
    bool pinchFromDesktop(QEvent* event);
    void layOut();

    ThemeColor background_ = QColor();
    ThemeColor border_ = QColor();
    double borderWidth_ = 0;
    int cornerRadius_ = 0;
    std::optional<Palette> colors_;
    double opacity_ = 1;
    bool absorbsTouches_ = false;
    bool touchThrough_ = false;
    bool leaving_ = false;
    QList<GestureRecognizer*> recognizers_;
    ViewController* controller_ = nullptr;
};

// A rounded translucent panel over a film: white on nearly black, and it keeps its touches.
class FilmPanel : public View {
    Q_OBJECT
  public:
    explicit FilmPanel(QWidget* parent = nullptr);
};

// Wider than high is landscape. The numbers are those that rotation notices carry.
enum class Orientation { Portrait = 1, Landscape = 3 };
Orientation orientationOf(const QWidget* widget);  // of the window that it is in
