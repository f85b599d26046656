#pragma once

#include <QObject>
#include <QTimer>
#include <memory>

class AppWindow;
class KeepAwake;
class PlaySession;

// What a film does to the main window: it gives it its name and, where the window was maximised, as on phones, the
// whole screen. Afterwards the window is what it was. And as long as it plays, the device stays awake. It belongs to
// the film's screen.
class FilmWindow : public QObject {
    Q_OBJECT
  public:
    explicit FilmWindow(PlaySession& session);
    ~FilmWindow() override;

    // The film's screen appears, and leaves.
    void enter();
    void leave();
    void setFullScreen(bool full);
    // Whenever it may have changed what plays, or who sees it.
    void keepAwake(bool isPictureSeen);

  protected:
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    PlaySession& session_;
    AppWindow* const window_;  // outlives all screens
    std::unique_ptr<KeepAwake> awake_;
    QTimer absence_;  // since when nothing has played that should
    bool isInside_ = false, awaitsMaximum_ = false;
    bool wasMaximized_ = false, madeFullScreen_ = false;
};
