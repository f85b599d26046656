/*
 * Paints an icon either from a picture, in its own colours, or from a named SVG resource filled
 * with one tint. Named icons are rendered once per name, tint and pixel size, and then come from a
 * cache shared by all icons.
 */
#include "platform/ui/controls/icon.h"

#include <QCache>
#include <QPainter>
#include <QPixmap>
#include <QSvgRenderer>

namespace {

struct IconKey {
    QString name;
    QRgb tint;
    int pixels;
    bool operator==(const IconKey&) const = default;
};

size_t qHash(const IconKey& key, size_t seed = 0) {
    return qHashMulti(seed, key.name, key.tint, key.pixels);
}

// Drawing a path anew for each row and frame would be felt while scrolling.
QPixmap tintedIcon(const IconKey& key) {
    static QCache<IconKey, QPixmap> cache(2000);
    if (QPixmap* known = cache.object(key)) return *known;
    QImage image(key.pixels, key.pixels, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QSvgRenderer renderer(QStringLiteral(":/images/icons/%1.svg").arg(key.name));
    // An unknown name leaves an empty picture, which is cached as well, so the warning doesn't
    // come with every repaint.
    if (!renderer.isValid()) qWarning("There is no icon named %s", qPrintable(key.name));
    QPainter painter(&image);
    renderer.render(&painter);
    // Keeps only the coverage of the drawing and replaces its colours, so those in the SVG don't
    // matter.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(image.rect(), QColor::fromRgba(key.tint));
    painter.end();
    auto* pixmap = new QPixmap(QPixmap::fromImage(std::move(image)));
    // Each entry costs 1 of 2000. An entry dearer than the whole cache would be deleted at once,
    // and the next line would read freed memory.
    cache.insert(key, pixmap);
    return *pixmap;
}

}  // namespace

void Icon::paint(QPainter& painter, const QRectF& rect, const QColor& tint) const {
    if (isNull()) return;
    const double ratio = painter.device()->devicePixelRatioF();
    if (!picture_.isNull()) {
        const QSizeF size = QSizeF(picture_.size()).scaled(rect.size(), Qt::KeepAspectRatio);
        QRectF target(QPointF(), size);
        target.moveCenter(rect.center());
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(target, picture_);
        return;
    }
    const double side = std::min(rect.width(), rect.height());
    const QPixmap pixmap = tintedIcon({name_, tint.rgba(), int(std::lround(side * ratio))});
    // On whole pixels, or strokes turn grey.
    const QPointF corner = rect.center() - QPointF(side, side) / 2;
    // At a ratio of 1.5 a corner at 10.5 is pixel 15.75; it becomes 16, which is 10.67 in points.
    const QPointF sharp(std::round(corner.x() * ratio) / ratio, std::round(corner.y() * ratio) / ratio);
    painter.drawPixmap(QRectF(sharp, QSizeF(side, side)), pixmap, pixmap.rect());
}

bool Icon::operator==(const Icon& other) const {
    // Compares the identity of the image data, not its pixels: copies are equal, the same file
    // loaded twice isn't.
    return name_ == other.name_ && picture_.cacheKey() == other.picture_.cacheKey();
}
