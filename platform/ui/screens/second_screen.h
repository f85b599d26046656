#pragma once

#include <QPointer>
#include <QTimer>
#include <memory>

#include "platform/ui/view.h"

class ScreenModes;

// A second screen, and the one window that fills it. "External" is whatever screen the main window isn't on. Main
// thread.
class SecondScreen : public QObject {
    Q_OBJECT
  public:
    static SecondScreen& shared();  // watches the screens from its first use on
    // By the names of their connectors: a laptop or tablet with something plugged in, and not the monitors of a desk.
    static bool leadsToTelevision(const QString& ownScreen, const QString& otherScreen);

    QScreen* otherScreen() const;  // null without one
    bool hasTelevision() const;
    QList<QSize> availableModes() const;  // in pixels, the smallest first; only the current one where we can't switch

    // Shows the window, which is black and empty, once it is prepared for what comes into it. Null without an external
    // screen.
    View* openWindow(void (*prepare)(QWidget* window));
    View* secondWindow() const { return window_.get(); }
    void closeWindow();  // deletes the window with all that is still in it

    // For as long as the window is there; it follows with all that is in it. False when the screen stays as it is.
    bool setMode(QSize mode);
    QSize currentMode() const { return mode_; }  // while the window is there

  signals:
    void screenDidConnect();
    void screenDidDisconnect();
    // Its screen has gone, the main window has moved there, or the user has closed it. Take your views out now.
    void windowWillGo();

  private:
    SecondScreen();
    ~SecondScreen() override;
    void loseWindow();
    void placesChanged();
    bool eventFilter(QObject* object, QEvent* event) override;

    QPointer<QScreen> screen_;
    std::unique_ptr<View> window_;
    std::unique_ptr<ScreenModes> modes_;  // null until one is asked for
    QSize mode_;
    QTimer settling_;
    bool repeats_ = false;
};
