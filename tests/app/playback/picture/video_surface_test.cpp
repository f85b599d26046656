#include <gtest/gtest.h>
#include <malloc.h>

#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <cmath>

#include "app/playback/picture/gl_video_surface.h"
#include "app/playback/picture/painted_video_surface.h"
#include "app/playback/picture/picture_converter.h"
#include "app/playback/picture/player_view.h"
#include "engine/base/player_bridge.h"
#include "tests/support/touch.h"

extern "C" {
#include <libavutil/cpu.h>
}

namespace {

// Red at the left, blue at the right, in rows with air at their ends.
std::shared_ptr<const shown_picture> picture(QSize size, shown_picture::matrix_kind matrix, bool full, int xShift = 1,
                                             int yShift = 1) {
    const double weights[][2] = {{0.299, 0.114}, {0.2126, 0.0722}, {0.2627, 0.0593}};
    const double red = weights[matrix][0], blue = weights[matrix][1];
    const auto put = [full](double value, bool chroma) {
        const double range = full ? 255 : chroma ? 224 : 219, zero = chroma ? 128 : full ? 0 : 16;
        return uint8_t(std::clamp(std::lround(value * range + zero), 0l, 255l));
    };
    struct Planes {
        std::vector<uint8_t> bytes[3];
    };
    auto planes = std::make_shared<Planes>();
    auto made = std::make_shared<shown_picture>();
    made->width = size.width();
    made->height = size.height();
    made->matrix = matrix;
    made->full_range = full;
    made->chroma_x_shift = xShift;
    made->chroma_y_shift = yShift;
    for (int plane = 0; plane < 3; ++plane) {
        const int width = made->plane_width(plane), height = made->plane_height(plane), stride = width + 19;
        planes->bytes[plane].assign(size_t(stride) * height, 77);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const double r = x < width / 2, b = 1 - r, luma = red * r + blue * b;
                const double values[] = {luma, (b - luma) / (2 - 2 * blue), (r - luma) / (2 - 2 * red)};
                planes->bytes[plane][size_t(y) * stride + x] = put(values[plane], plane > 0);
            }
        }
        made->planes[plane] = planes->bytes[plane].data();
        made->strides[plane] = stride;
    }
    made->memory = planes;
    return made;
}

struct FilmedColour {
    shown_picture::curve_kind curve;
    int bits;
    double red, green, blue;  // of BT.2020
    QColor shown;             // by FFmpeg's zscale and tonemap, with paper white at 203 candela
};

std::shared_ptr<const shown_picture> pictureOf(const FilmedColour& colour) {
    constexpr int width = 64, height = 32;
    const double luma = 0.2627 * colour.red + 0.678 * colour.green + 0.0593 * colour.blue;
    const double values[] = {16 + 219 * luma, 128 + 224 * (colour.blue - luma) / 1.8814,
                             128 + 224 * (colour.red - luma) / 1.4746};
    auto samples = std::make_shared<std::vector<uint16_t>>();
    for (const double value : values) {
        const long sample = std::lround(value * (colour.bits > 8 ? 4 : 1));
        samples->insert(samples->end(), width * height, uint16_t(colour.bits > 8 ? sample : sample * 0x101));
    }
    auto made = std::make_shared<shown_picture>();
    made->width = width;
    made->height = height;
    made->chroma_x_shift = made->chroma_y_shift = 0;
    made->bits = colour.bits;
    made->matrix = shown_picture::bt2020;
    made->curve = colour.curve;
    for (int plane = 0; plane < 3; ++plane) {
        made->planes[plane] = reinterpret_cast<const uint8_t*>(samples->data() + plane * width * height);
        made->strides[plane] = 2 * width;
    }
    made->memory = samples;
    return made;
}

void expectColor(const QImage& image, QPointF place, const QColor& color, const std::string& what) {
    const QColor found = image.pixelColor(int(place.x() * image.width()), int(place.y() * image.height()));
    const int off = std::max({std::abs(found.red() - color.red()), std::abs(found.green() - color.green()),
                              std::abs(found.blue() - color.blue())});
    EXPECT_LE(off, 6) << what << ": " << found.name().toStdString() << " for " << color.name().toStdString();
}

template <class Surface>
void showsColours(const std::function<QImage(Surface&)>& grab) {
    Surface surface(nullptr);
    surface.resize(400, 300);
    surface.show();
    for (const auto matrix : {shown_picture::bt601, shown_picture::bt709, shown_picture::bt2020}) {
        for (const bool full : {false, true}) {
            const std::string what = "matrix " + std::to_string(matrix) + (full ? ", full" : ", limited");
            surface.showPicture(picture({321, 241}, matrix, full), QRectF(0, 50, 400, 200));
            touch::settle();
            const QImage image = grab(surface);
            expectColor(image, {0.25, 0.5}, Qt::red, what);
            expectColor(image, {0.75, 0.5}, Qt::blue, what);
            expectColor(image, {0.02, 0.8}, Qt::red, what);
            expectColor(image, {0.98, 0.2}, Qt::blue, what);
            expectColor(image, {0.5, 0.1}, Qt::black, what);
            expectColor(image, {0.5, 0.9}, Qt::black, what);
        }
    }
    // Films with more of their colours.
    for (const auto& [xShift, yShift] : {std::pair(0, 0), std::pair(1, 0), std::pair(0, 1)}) {
        const std::string what = "shifts " + std::to_string(xShift) + ", " + std::to_string(yShift);
        surface.showPicture(picture({321, 241}, shown_picture::bt601, false, xShift, yShift), QRectF(0, 50, 400, 200));
        touch::settle();
        const QImage image = grab(surface);
        expectColor(image, {0.48, 0.2}, Qt::red, what);
        expectColor(image, {0.52, 0.8}, Qt::blue, what);
    }
    const FilmedColour colours[] = {
        {shown_picture::pq, 10, 0.2, 0.2, 0.2, {41, 41, 41}},
        {shown_picture::pq, 10, 0.508, 0.508, 0.508, {184, 184, 184}},
        {shown_picture::pq, 10, 0.7518, 0.7518, 0.7518, {255, 255, 255}},
        {shown_picture::pq, 10, 0.58, 0.45, 0.3, {231, 96, 29}},
        {shown_picture::pq, 8, 0.35, 0.45, 0.62, {0, 114, 234}},
        {shown_picture::hlg, 10, 0.5, 0.5, 0.5, {143, 143, 143}},
        {shown_picture::hlg, 8, 0.75, 0.75, 0.75, {217, 217, 217}},
        {shown_picture::ordinary, 8, 0.6, 0.5, 0.4, {167, 124, 98}},
    };
    for (const FilmedColour& colour : colours) {
        surface.showPicture(pictureOf(colour), QRectF(0, 50, 400, 200));
        touch::settle();
        expectColor(grab(surface), {0.5, 0.5}, colour.shown,
                    "curve " + std::to_string(colour.curve) + ", bits " + std::to_string(colour.bits));
    }
    // Larger than the view: the middle stays in the middle.
    surface.showPicture(picture({640, 360}, shown_picture::bt709, false), QRectF(-66, 0, 533, 300));
    touch::settle();
    expectColor(grab(surface), {0.47, 0.05}, Qt::red, "filled");
    expectColor(grab(surface), {0.53, 0.95}, Qt::blue, "filled");
}

TEST(VideoSurfaceTest, ThePainterShowsColours) {
    showsColours<PaintedVideoSurface>([](PaintedVideoSurface& surface) { return surface.grab().toImage(); });
}

bool hasOpenGl() {
    QOffscreenSurface probe;
    probe.create();
    QOpenGLContext context;
    return context.create() && context.makeCurrent(&probe);
}

TEST(VideoSurfaceTest, OpenGlShowsColours) {
    if (!hasOpenGl()) GTEST_SKIP() << "no OpenGL here";
    showsColours<GlVideoSurface>([](GlVideoSurface& surface) { return surface.grabFramebuffer(); });
}

TEST(VideoSurfaceTest, OpenGlLeavesInFrontWhatIsThere) {
    if (!hasOpenGl()) GTEST_SKIP() << "no OpenGL here";
    class Drawn : public View {
      public:
        using View::View;
        int times = 0;

      protected:
        void paintEvent(QPaintEvent*) override { ++times; }
    };
    auto* list = new ViewController;
    auto* film = new ViewController;
    auto* drawn = new Drawn(film->view());
    touch::Window window(list);
    (new GlVideoSurface(&window))->hide();
    list->present(film);
    touch::rest();
    drawn->times = 0;
    window.repaint();
    EXPECT_EQ(drawn->times, 1);
}

// FFmpeg's scaler writes whole vectors, and no sanitizer sees it: the end of the image's memory has to stay untouched.
TEST(PictureConverterTest, KeepsToItsMemory) {
    for (const int width : {360, 426, 856, 1080}) {
        PictureConverter converter;
        const auto film = picture({width, 64}, shown_picture::bt709, false);
        const auto convert = [&] { return converter.convert(*film, {0, 0, width, 64}, {width, 64}).constBits(); };
        auto* const memory = const_cast<uchar*>(convert());
        const size_t size = malloc_usable_size(memory);
        std::fill_n(memory, size, 0xA5);
        ASSERT_EQ(convert(), memory);
        EXPECT_EQ(std::count(memory + size - 8, memory + size, 0xA5), 8) << width;
    }
}

TEST(PictureConverterTest, ShowsWhiteOnEveryProcessor) {
    const FilmedColour white{shown_picture::ordinary, 8, 1, 1, 1, Qt::white};
    auto film = std::make_shared<shown_picture>(*pictureOf(white));
    film->matrix = shown_picture::bt709;
    av_force_cpu_flags(0);  // others have no vector code for this
    const QImage image = PictureConverter().convert(*film, {0, 0, 64, 32}, {100, 50});
    av_force_cpu_flags(-1);
    EXPECT_EQ(image.pixelColor(50, 25), QColor(Qt::white));
}

TEST(PicturePlacementTest, FitsAndFills) {
    const struct {
        QSize view;
        double shape;
        bool fills;
        QRect place;
    } cases[] = {
        {{1024, 768}, 16.0 / 9, false, {0, 96, 1024, 576}},  {{1024, 768}, 16.0 / 9, true, {-171, 0, 1366, 768}},
        {{1024, 768}, 4.0 / 3, true, {0, 0, 1024, 768}},     {{768, 1024}, 9.0 / 16, false, {96, 0, 576, 1024}},
        {{768, 1024}, 9.0 / 16, true, {0, -171, 768, 1366}}, {{768, 1024}, 1, false, {0, 128, 768, 768}},
    };
    for (const auto& [view, shape, fills, place] : cases)
        EXPECT_EQ(picturePlacement(view, shape, fills).toRect(), place) << shape << view.width() << fills;
    EXPECT_EQ(pictureShape(PictureAspect::source, -1, {320, 160}), 2);
    EXPECT_EQ(pictureShape(PictureAspect::fourToThree, 2.35, {320, 160}), 4.0 / 3);
}

TEST(PlayerViewTest, KeepsWhatItShows) {
    PlayerView view;
    view.resize(400, 300);
    view.show();
    EXPECT_TRUE(view.currentPicture().isNull());
    view.showPicture(picture({320, 240}, shown_picture::bt601, false));
    touch::settle();
    view.setAspect(PictureAspect::square);  // nobody sends another picture
    touch::settle();
    EXPECT_EQ(view.pictureRect(), QRectF(50, 0, 300, 300));
    EXPECT_EQ(view.currentPicture().size(), QSize(320, 240));
    view.stopPictures();
    view.showPicture(picture({100, 100}, shown_picture::bt601, false));
    EXPECT_EQ(view.currentPicture().size(), QSize(320, 240));
    view.startPictures();  // the film was paused meanwhile
    EXPECT_EQ(view.currentPicture().size(), QSize(100, 100));
    view.clearPicture();
    EXPECT_TRUE(view.currentPicture().isNull());
}

}  // namespace
