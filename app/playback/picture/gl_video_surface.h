#pragma once

#include <QOpenGLFunctions>
#include <QOpenGLShaderProgram>
#include <QOpenGLWidget>
#include <vector>

#include "app/playback/picture/video_surface.h"

class ScreenColours;

// The graphics processor converts and scales: three textures, one for each plane, and two triangles. Films whose
// colours an ordinary screen doesn't have bring a fourth, which tells what to show instead.
class GlVideoSurface final : public QOpenGLWidget, public VideoSurface, private QOpenGLFunctions {
  public:
    explicit GlVideoSurface(QWidget* parent);
    ~GlVideoSurface() override;

    QWidget* widget() override { return this; }
    void showPicture(std::shared_ptr<const shown_picture> picture, const QRectF& placement) override;

  protected:
    void initializeGL() override;
    void paintGL() override;

  private:
    using Program = std::unique_ptr<QOpenGLShaderProgram>;

    Program makeProgram(const char* colours) const;
    void makeTextures();
    void release();
    void upload();
    void uploadDeepPlane(int plane, QSize size);
    void uploadColours(const ScreenColours& colours);
    QOpenGLShaderProgram* prepareProgram(const ScreenColours* colours);

    std::shared_ptr<const shown_picture> picture_;
    QRectF placement_;
    bool changed_ = false;

    Program program_, mappingProgram_;  // the second from when it is first needed
    GLuint textures_[4] = {};
    QSize textureSizes_[3];
    const ScreenColours* uploadedColours_ = nullptr;
    std::vector<uint8_t> packed_;
    GLenum format_ = 0;
    GLint internalFormat_ = 0;
    bool takesStrides_ = false, takesHalves_ = false;
};
