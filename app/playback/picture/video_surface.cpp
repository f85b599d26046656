#include "app/playback/picture/video_surface.h"

#include <QDir>
#include <QGuiApplication>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLFunctions>
#include <QWidget>
#include <QWindow>

#include "app/playback/picture/gl_video_surface.h"
#include "app/playback/picture/painted_video_surface.h"

namespace {

// Mesa needs such a device, and takes a fifth of a second to say that it has none. Other drivers, like those that
// phones have from Android, have ways of their own: only they know.
bool mayDrawInHardware() {
    if (!QDir("/dev/dri").entryList({"renderD*"}, QDir::System).isEmpty()) return true;
    const QStringList drivers = QDir("/usr/share/glvnd/egl_vendor.d").entryList({"*.json"}, QDir::Files) +
                                QDir("/etc/glvnd/egl_vendor.d").entryList({"*.json"}, QDir::Files);
    return drivers.isEmpty() || drivers.filter("mesa") != drivers;
}

bool drawsInHardware() {
    if (!mayDrawInHardware()) return false;
    QOffscreenSurface surface;
    surface.create();
    QOpenGLContext context;
    if (!context.create() || !context.makeCurrent(&surface)) return false;
    const QByteArray renderer = reinterpret_cast<const char*>(context.functions()->glGetString(GL_RENDERER));
    context.doneCurrent();
    for (const char* software : {"llvmpipe", "softpipe", "swrast", "SwiftShader", "Software"})
        if (renderer.contains(software)) return false;
    return true;
}

bool usesGl() {
    static const bool gl = [] {
        const QByteArray wanted = qgetenv("VESMIRA_VIDEO");
        return wanted.isEmpty() ? drawsInHardware() : wanted == "gl";
    }();
    return gl;
}

}  // namespace

VideoSurface* VideoSurface::create(QWidget* parent) {
    if (usesGl()) return new GlVideoSurface(parent);
    return new PaintedVideoSurface(parent);
}

void VideoSurface::prepare(QWidget* window) {
    if (!usesGl()) return;
    (new QOpenGLWidget(window))->hide();
    // Qt 6.4 makes the native window anew for that, without its state.
    window->winId();
    window->windowHandle()->setWindowStates(window->windowState());
    if (!QGuiApplication::platformName().startsWith("wayland")) return;
    // It has also begun the first picture before the desktop tells the window's size, and GNOME and Plasma would take
    // the one for the other. What show() makes instead begins later.
    if (QOpenGLContext* context = QOpenGLContext::currentContext()) context->doneCurrent();
    window->windowHandle()->destroy();
}
