#include "app/player/video_surface.h"

#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLFunctions>
#include <QWidget>

#include "app/player/gl_video_surface.h"
#include "app/player/painted_video_surface.h"

namespace {

bool drawsInHardware() {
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

}  // namespace

VideoSurface* VideoSurface::create(QWidget* parent) {
    static const bool gl = [] {
        const QByteArray wanted = qgetenv("VESMIRA_VIDEO");
        return wanted.isEmpty() ? drawsInHardware() : wanted == "gl";
    }();
    if (gl) return new GlVideoSurface(parent);
    return new PaintedVideoSurface(parent);
}
