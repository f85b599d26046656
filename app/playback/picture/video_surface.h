// What a film's pictures are drawn with.
#pragma once

#include <QRectF>
#include <memory>

class QWidget;
struct shown_picture;

// Main thread only. It keeps the picture that it shows, so it can draw it again at any time.
class VideoSurface {
  public:
    virtual ~VideoSurface() = default;

    virtual QWidget* widget() = 0;
    // The picture, or null for black. `placement` is in the widget and may reach beyond it.
    virtual void showPicture(std::shared_ptr<const shown_picture> picture, const QRectF& placement) = 0;

    // The quickest one that works here: the graphics processor draws, or, without one, the painter. The environment
    // variable VESMIRA_VIDEO asks for "gl" or "painter". The widget belongs to `parent`.
    static VideoSurface* create(QWidget* parent);

    // Right before a window is shown for the first time. Otherwise it would vanish for a moment when its first film
    // comes, and might come back on another screen.
    static void prepare(QWidget* window);
};
