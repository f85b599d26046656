#include "app/playback/picture/gl_video_surface.h"

#include <QOpenGLContext>
#include <QVector2D>
#include <QVector3D>
#include <vector>

#include "engine/base/player_bridge.h"

namespace {

constexpr char vShaderStr[] = R"(
attribute highp vec2 a_position;
attribute highp vec2 a_texCoord;
uniform highp vec2 chromaScale;
varying highp vec2 v_texCoord;
varying highp vec2 v_chromaCoord;
void main() {
    gl_Position = vec4(a_position, 0.0, 1.0);
    v_texCoord = a_texCoord;
    v_chromaCoord = a_texCoord * chromaScale;
}
)";

constexpr char fShaderStr[] = R"(
varying highp vec2 v_texCoord;
varying highp vec2 v_chromaCoord;
uniform sampler2D texY;
uniform sampler2D texU;
uniform sampler2D texV;
uniform mediump vec3 toRed;
uniform mediump vec3 toGreen;
uniform mediump vec3 toBlue;
uniform mediump vec3 offset;
void main() {
    mediump vec3 yuv = vec3(texture2D(texY, v_texCoord).r, texture2D(texU, v_chromaCoord).r,
                            texture2D(texV, v_chromaCoord).r);
    gl_FragColor = vec4(vec3(dot(yuv, toRed), dot(yuv, toGreen), dot(yuv, toBlue)) + offset, 1.0);
}
)";

struct Conversion {
    QVector3D red, green, blue;  // shares of Y, U and V
    QVector3D offset;
};

Conversion conversionOf(const shown_picture& picture) {
    if (picture.full_range && picture.matrix == shown_picture::bt601)
        return {{1, 0, 1.4022f}, {1, -0.3456f, -0.7145f}, {1, 1.771f, 0}, {-0.7011f, 0.53005f, -0.8855f}};

    struct {
        float red, blue;
    } weight = {0.299f, 0.114f};
    if (picture.matrix == shown_picture::bt709) weight = {0.2126f, 0.0722f};
    if (picture.matrix == shown_picture::bt2020) weight = {0.2627f, 0.0593f};
    const float green = 1 - weight.red - weight.blue;

    const float luma = picture.full_range ? 1 : 255 / 219.f, chroma = picture.full_range ? 1 : 255 / 224.f;
    const float black = picture.full_range ? 0 : 16 / 255.f, grey = 128 / 255.f;
    Conversion result{
        {luma, 0, chroma * 2 * (1 - weight.red)},
        {luma, -chroma * 2 * weight.blue * (1 - weight.blue) / green,
         -chroma * 2 * weight.red * (1 - weight.red) / green},
        {luma, chroma * 2 * (1 - weight.blue), 0},
        {},
    };
    const QVector3D zero(black, grey, grey);
    result.offset = -QVector3D(QVector3D::dotProduct(result.red, zero), QVector3D::dotProduct(result.green, zero),
                               QVector3D::dotProduct(result.blue, zero));
    return result;
}

QSize planeSize(const shown_picture& picture, int plane) {
    return {picture.plane_width(plane), picture.plane_height(plane)};
}

}  // namespace

GlVideoSurface::GlVideoSurface(QWidget* parent) : QOpenGLWidget(parent) {}

GlVideoSurface::~GlVideoSurface() {
    if (context()) disconnect(context(), nullptr, this, nullptr);
    release();
}

void GlVideoSurface::showPicture(std::shared_ptr<const shown_picture> picture, const QRectF& placement) {
    changed_ = changed_ || picture != picture_;
    picture_ = std::move(picture);
    placement_ = placement;
    update();
}

void GlVideoSurface::initializeGL() {
    initializeOpenGLFunctions();
    // A window that moves to another screen may get another context.
    connect(context(), &QOpenGLContext::aboutToBeDestroyed, this, &GlVideoSurface::release, Qt::DirectConnection);

    const bool es = context()->isOpenGLES();
    const int version = context()->format().majorVersion();
    takesStrides_ = !es || version >= 3;
    format_ = version >= 3 ? GL_RED : GL_LUMINANCE;
    internalFormat_ = version >= 3 ? 0x8229 /* GL_R8 */ : GL_LUMINANCE;

    makeProgram();
    makeTextures();
    changed_ = true;
}

void GlVideoSurface::makeProgram() {
    program_ = std::make_unique<QOpenGLShaderProgram>();
    if (!program_->addShaderFromSourceCode(QOpenGLShader::Vertex, vShaderStr) ||
        !program_->addShaderFromSourceCode(QOpenGLShader::Fragment, fShaderStr))
        qWarning("Error compiling shader:\n%s", qPrintable(program_->log()));
    program_->bindAttributeLocation("a_position", 0);
    program_->bindAttributeLocation("a_texCoord", 1);
    if (!program_->link()) qWarning("Error linking program:\n%s", qPrintable(program_->log()));
}

void GlVideoSurface::makeTextures() {
    const auto check = [this](const char* step) {
        if (const GLenum error = glGetError()) qWarning("Error: Could not %s: %d", step, int(error));
    };
    glGenTextures(3, textures_);
    check("generate texture");
    for (const GLuint texture : textures_) {
        glBindTexture(GL_TEXTURE_2D, texture);
        check("bind texture");
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        check("set texture minimization filter");
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        check("set texture magnification filter");
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    }
}

void GlVideoSurface::release() {
    if (!program_) return;
    makeCurrent();
    glDeleteTextures(3, textures_);
    for (QSize& size : textureSizes_) size = {};
    program_.reset();
    doneCurrent();
}

void GlVideoSurface::upload() {
    changed_ = false;
    std::vector<uint8_t> packed;
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (int plane = 0; plane < 3; ++plane) {
        const QSize size = planeSize(*picture_, plane);
        const uint8_t* pixels = picture_->planes[plane];
        const int stride = picture_->strides[plane];
        if (takesStrides_) {
            glPixelStorei(0x0CF2 /* GL_UNPACK_ROW_LENGTH */, stride);
        } else if (stride != size.width()) {
            packed.resize(size_t(size.width()) * size.height());
            for (int row = 0; row < size.height(); ++row)
                std::copy_n(pixels + ptrdiff_t(row) * stride, size.width(), packed.data() + size_t(row) * size.width());
            pixels = packed.data();
        }
        glBindTexture(GL_TEXTURE_2D, textures_[plane]);
        if (textureSizes_[plane] == size)
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size.width(), size.height(), format_, GL_UNSIGNED_BYTE, pixels);
        else
            glTexImage2D(GL_TEXTURE_2D, 0, internalFormat_, size.width(), size.height(), 0, format_, GL_UNSIGNED_BYTE,
                         pixels);
        textureSizes_[plane] = size;
    }
    if (takesStrides_) glPixelStorei(0x0CF2, 0);
}

void GlVideoSurface::paintGL() {
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    if (!picture_ || !program_ || !program_->isLinked() || placement_.isEmpty()) return;
    if (changed_) upload();

    const float left = 2 * placement_.left() / width() - 1, right = 2 * placement_.right() / width() - 1;
    const float top = 1 - 2 * placement_.top() / height(), bottom = 1 - 2 * placement_.bottom() / height();
    const float corners[] = {left, top, left, bottom, right, top, right, bottom};
    constexpr float places[] = {0, 0, 0, 1, 1, 0, 1, 1};
    const Conversion conversion = conversionOf(*picture_);
    const QSize chroma = planeSize(*picture_, 1);

    program_->bind();
    // With odd sides, the last chroma samples reach beyond the picture.
    const float chromaWidth = float(picture_->width) / float(1 << picture_->chroma_x_shift);
    const float chromaHeight = float(picture_->height) / float(1 << picture_->chroma_y_shift);
    program_->setUniformValue("chromaScale", QVector2D(chromaWidth / chroma.width(), chromaHeight / chroma.height()));
    program_->setUniformValue("toRed", conversion.red);
    program_->setUniformValue("toGreen", conversion.green);
    program_->setUniformValue("toBlue", conversion.blue);
    program_->setUniformValue("offset", conversion.offset);
    constexpr const char* samplers[] = {"texY", "texU", "texV"};
    for (int plane = 0; plane < 3; ++plane) {
        glActiveTexture(GL_TEXTURE0 + plane);
        glBindTexture(GL_TEXTURE_2D, textures_[plane]);
        program_->setUniformValue(samplers[plane], plane);
    }
    program_->enableAttributeArray(0);
    program_->enableAttributeArray(1);
    program_->setAttributeArray(0, corners, 2);
    program_->setAttributeArray(1, places, 2);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    program_->disableAttributeArray(0);
    program_->disableAttributeArray(1);
    program_->release();
    glActiveTexture(GL_TEXTURE0);
}
