#include "app/playback/picture/gl_video_surface.h"

#include <QOpenGLContext>
#include <QVector2D>
#include <QVector3D>
#include <QtEndian>
#include <cmath>

#include "app/playback/picture/picture_converter.h"
#include "engine/base/player_bridge.h"
#include "platform/media/pictures/screen_colours.h"

namespace {

// Not every system's headers know these.
constexpr GLenum glRed = 0x1903, glR8 = 0x8229, glR16f = 0x822D, glHalfFloat = 0x140B, glUnpackRowLength = 0x0CF2;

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

// The grid of colours lies in squares, eight by eight, one for each blue: the two nearest are mixed.
constexpr char mappingShaderStr[] = R"(
#ifdef GL_FRAGMENT_PRECISION_HIGH
#define fine highp
#else
#define fine mediump
#endif
varying highp vec2 v_texCoord;
varying highp vec2 v_chromaCoord;
uniform fine sampler2D texY;
uniform fine sampler2D texU;
uniform fine sampler2D texV;
uniform sampler2D colours;
uniform fine vec3 toRed;
uniform fine vec3 toGreen;
uniform fine vec3 toBlue;
uniform fine vec3 offset;
uniform fine float zero;
fine vec3 shown(fine vec2 place, fine float square) {
    fine vec2 corner = vec2(mod(square, 8.0), floor(square / 8.0));
    return texture2D(colours, (corner + (place + 0.5) / 64.0) / 8.0).rgb;
}
void main() {
    fine vec3 yuv = vec3(texture2D(texY, v_texCoord).r, texture2D(texU, v_chromaCoord).r,
                         texture2D(texV, v_chromaCoord).r);
    yuv = (yuv - zero) * (1.0 + zero / 255.0);
    fine vec3 filmed = vec3(dot(yuv, toRed), dot(yuv, toGreen), dot(yuv, toBlue)) + offset;
    fine vec3 place = clamp(filmed, 0.0, 1.0) * 63.0;
    fine float square = min(floor(place.b), 62.0);
    gl_FragColor = vec4(mix(shown(place.rg, square), shown(place.rg, square + 1.0), place.b - square), 1.0);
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
    takesHalves_ = version >= 3;
    format_ = version >= 3 ? glRed : GL_LUMINANCE;
    internalFormat_ = version >= 3 ? glR8 : GL_LUMINANCE;

    program_ = makeProgram(fShaderStr);
    makeTextures();
    changed_ = true;
}

GlVideoSurface::Program GlVideoSurface::makeProgram(const char* colours) const {
    auto program = std::make_unique<QOpenGLShaderProgram>();
    if (!program->addShaderFromSourceCode(QOpenGLShader::Vertex, vShaderStr) ||
        !program->addShaderFromSourceCode(QOpenGLShader::Fragment, colours))
        qWarning("Error compiling shader:\n%s", qPrintable(program->log()));
    program->bindAttributeLocation("a_position", 0);
    program->bindAttributeLocation("a_texCoord", 1);
    if (!program->link()) qWarning("Error linking program:\n%s", qPrintable(program->log()));
    return program;
}

void GlVideoSurface::makeTextures() {
    const auto check = [this](const char* step) {
        if (const GLenum error = glGetError()) qWarning("Error: Could not %s: %d", step, int(error));
    };
    glGenTextures(4, textures_);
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
    glDeleteTextures(4, textures_);
    for (QSize& size : textureSizes_) size = {};
    uploadedColours_ = nullptr;
    program_.reset();
    mappingProgram_.reset();
    doneCurrent();
}

// Ten bits are put into halves between 1 and 2: these any graphics processor blends without losing one. An old one gets
// eight.
void GlVideoSurface::uploadDeepPlane(int plane, QSize size) {
    const size_t width = size_t(size.width()), height = size_t(size.height());
    packed_.resize(width * height * (takesHalves_ ? 2 : 1));
    uint8_t* bytes = packed_.data();
    auto* halves = reinterpret_cast<uint16_t*>(bytes);
    for (size_t y = 0; y < height; ++y) {
        const auto* row = reinterpret_cast<const uint16_t*>(picture_->planes[plane] + y * picture_->strides[plane]);
        if (takesHalves_)
            for (size_t x = 0; x < width; ++x) *halves++ = 0x3C00 | (row[x] & 0x3FF);
        else
            for (size_t x = 0; x < width; ++x) *bytes++ = uint8_t(row[x] >> 2);
    }
    glTexImage2D(GL_TEXTURE_2D, 0, takesHalves_ ? glR16f : internalFormat_, size.width(), size.height(), 0, format_,
                 takesHalves_ ? glHalfFloat : GL_UNSIGNED_BYTE, packed_.data());
}

void GlVideoSurface::uploadColours(const ScreenColours& colours) {
    constexpr int side = 64, across = 8, width = side * across;
    std::vector<uint32_t> grid(width * width);
    uint16_t red[side], green[side], blue[side];
    const auto code = [](int place) {
        return uint16_t(std::lround(double(place) * ScreenColours::white / (side - 1)));
    };
    for (int i = 0; i < side; ++i) red[i] = code(i);
    for (int row = 0; row < width; ++row) {
        std::fill_n(green, side, code(row % side));
        for (int column = 0; column < across; ++column) {
            std::fill_n(blue, side, code(row / side * across + column));
            colours.convert(red, green, blue, &grid[size_t(row * width + column * side)], side);
        }
    }
    for (uint32_t& colour : grid) colour = qToBigEndian(colour << 8 | 255);
    glBindTexture(GL_TEXTURE_2D, textures_[3]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE, grid.data());
    uploadedColours_ = &colours;
}

void GlVideoSurface::upload() {
    changed_ = false;
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (int plane = 0; plane < 3; ++plane) {
        const QSize size = planeSize(*picture_, plane);
        const uint8_t* pixels = picture_->planes[plane];
        const int stride = picture_->strides[plane];
        glBindTexture(GL_TEXTURE_2D, textures_[plane]);
        if (picture_->bits > 8) {
            uploadDeepPlane(plane, size);
            textureSizes_[plane] = {};
            continue;
        }
        if (takesStrides_) {
            glPixelStorei(glUnpackRowLength, stride);
        } else if (stride != size.width()) {
            packed_.resize(size_t(size.width()) * size.height());
            for (int row = 0; row < size.height(); ++row)
                std::copy_n(pixels + ptrdiff_t(row) * stride, size.width(),
                            packed_.data() + size_t(row) * size.width());
            pixels = packed_.data();
        }
        if (textureSizes_[plane] == size)
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size.width(), size.height(), format_, GL_UNSIGNED_BYTE, pixels);
        else
            glTexImage2D(GL_TEXTURE_2D, 0, internalFormat_, size.width(), size.height(), 0, format_, GL_UNSIGNED_BYTE,
                         pixels);
        textureSizes_[plane] = size;
    }
    if (takesStrides_) glPixelStorei(glUnpackRowLength, 0);
}

// Bound, and with what only some films need.
QOpenGLShaderProgram* GlVideoSurface::prepareProgram(const ScreenColours* colours) {
    if (colours && !mappingProgram_) mappingProgram_ = makeProgram(mappingShaderStr);
    QOpenGLShaderProgram* program = colours ? mappingProgram_.get() : program_.get();
    if (!program->bind() || !colours) return program;
    glActiveTexture(GL_TEXTURE3);
    if (colours != uploadedColours_) uploadColours(*colours);
    glBindTexture(GL_TEXTURE_2D, textures_[3]);
    program->setUniformValue("colours", 3);
    program->setUniformValue("zero", picture_->bits > 8 && takesHalves_ ? 1.f : 0.f);
    return program;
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

    QOpenGLShaderProgram* program = prepareProgram(screenColoursFor(*picture_));
    // With odd sides, the last chroma samples reach beyond the picture.
    const float chromaWidth = float(picture_->width) / float(1 << picture_->chroma_x_shift);
    const float chromaHeight = float(picture_->height) / float(1 << picture_->chroma_y_shift);
    program->setUniformValue("chromaScale", QVector2D(chromaWidth / chroma.width(), chromaHeight / chroma.height()));
    program->setUniformValue("toRed", conversion.red);
    program->setUniformValue("toGreen", conversion.green);
    program->setUniformValue("toBlue", conversion.blue);
    program->setUniformValue("offset", conversion.offset);
    constexpr const char* samplers[] = {"texY", "texU", "texV"};
    for (int plane = 0; plane < 3; ++plane) {
        glActiveTexture(GL_TEXTURE0 + plane);
        glBindTexture(GL_TEXTURE_2D, textures_[plane]);
        program->setUniformValue(samplers[plane], plane);
    }
    program->enableAttributeArray(0);
    program->enableAttributeArray(1);
    program->setAttributeArray(0, corners, 2);
    program->setAttributeArray(1, places, 2);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    program->disableAttributeArray(0);
    program->disableAttributeArray(1);
    program->release();
    glActiveTexture(GL_TEXTURE0);
}
