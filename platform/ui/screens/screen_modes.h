#pragma once

#include <QList>
#include <QSize>
#include <QString>
#include <cstdint>

struct xcb_connection_t;

// The resolutions of one screen of an X server, in pixels. None is larger than the one that the desktop has set, so no
// other screen has to move. Wayland lets no application switch them.
class ScreenModes {
  public:
    explicit ScreenModes(const QString& connector);  // such as "HDMI-1"
    ~ScreenModes();                                  // goes back to the desktop's, unless that has set another since
    ScreenModes(const ScreenModes&) = delete;

    QList<QSize> sizes() const;  // the smallest first, the desktop's last; empty where nothing can be switched
    bool switchTo(QSize size);

  private:
    struct Mode {
        uint32_t id;
        QSize size;
        double refreshRate;
    };
    void keep(QList<Mode> offered);
    bool setMode(uint32_t id);

    xcb_connection_t* const server_;
    uint32_t controller_ = 0;  // that drives the screen
    uint32_t currentId_ = 0;
    QList<Mode> modes_;
};
