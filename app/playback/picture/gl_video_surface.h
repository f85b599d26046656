#pragma once

#include <QOpenGLFunctions>
#include <QOpenGLShaderProgram>
#include <QOpenGLWidget>

#include "app/playback/picture/video_surface.h"

// The graphics processor converts and scales: three textures, one for each plane, and two triangles.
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
    void makeProgram();
    void makeTextures();
    void release();
    void upload();

    std::shared_ptr<const shown_picture> picture_;
    QRectF placement_;
    bool changed_ = false;

    std::unique_ptr<QOpenGLShaderProgram> program_;
    GLuint textures_[3] = {};
    QSize textureSizes_[3];
    GLenum format_ = 0;
    GLint internalFormat_ = 0;
    bool takesStrides_ = false;
};
