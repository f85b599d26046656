#pragma once

#include <QObject>

class AppWindow;
class PlaySession;
class QWidget;

// What a film does to the main window: it gives it its name and, where the window was maximised, as on phones, the
// whole screen. Afterwards the window is what it was. It belongs to the film's screen.
class FilmWindow : public QObject {
    Q_OBJECT
  public:
    explicit FilmWindow(PlaySession& session);

    // The film's screen appears, and leaves.
    void enter();
    void leave();
    void setFullScreen(bool full);

  protected:
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    AppWindow* const window_;  // outlives all screens
    bool isInside_ = false, awaitsMaximum_ = false;
    bool wasMaximized_ = false, madeFullScreen_ = false;
};

// Over a film's screen. Widgets alone would go on showing the arrow after a click in a list has opened the film, until
// the mouse moves.
void showPointer(QWidget* screen, bool shown);
