/*
 * Loads a picture for a fixed-size view and keeps the finished result in a memory cache that the
 * views share. setAddress first looks in that cache and otherwise starts a StoreRequest, whose
 * reader decodes, crops and scales the bytes on another thread. The answer fills the cache and the
 * view; until then paintEvent draws the placeholder.
 */
#include "app/store/lists/network_image_view.h"

#include <QBuffer>
#include <QCache>
#include <QImageReader>
#include <QPainter>

#include "platform/media/pictures/picture_size.h"

namespace {

constexpr qint64 mostPixels = 4096 * 4096;
// 16 MiB, counted in bytes because insert passes each picture's sizeInBytes as its cost.
constexpr qsizetype mostBytesInMemory = 16 << 20;

QCache<QString, QImage>& pictures() {
    static QCache<QString, QImage> cache(mostBytesInMemory);
    return cache;
}

// Cut to exactly these pixels, so that painting has nothing left to scale.
std::any readArtwork(QByteArray bytes, QSize pixels) {
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    if (!QByteArrayList{"jpeg", "png", "gif", "webp"}.contains(reader.format())) return {};
    // The size is asked for before decoding, so a huge picture is turned down before memory is
    // spent on its pixels.
    if (reader.size().isEmpty() || pixelsOf(reader.size()) > mostPixels) return {};
    const QImage whole = reader.read();
    if (whole.isNull()) return {};
    // The largest centred part with the view's proportions: for 96 x 96 pixels, a 300 x 200
    // picture gives the middle 200 x 200. A very thin picture could round to a side of 0, hence
    // the minimum of 1.
    QRect middle({}, pixels.scaled(whole.size(), Qt::KeepAspectRatio).expandedTo({1, 1}));
    middle.moveCenter(whole.rect().center());
    return whole.copy(middle).scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

}  // namespace

NetworkImageView::NetworkImageView(QSize size, const Icon& placeholder, QWidget* parent)
    : ImageView(parent), placeholder_(placeholder) {
    setFixedSize(size);
    setFit(ImageFit::Stretch);
    setBackground(ColorRole::Raised);
    setCornerRadius(measure::unit);
    setTouchThrough(true);
}

void NetworkImageView::setAddress(const QString& address) {
    if (address == address_) return;
    address_ = address;
    request_.reset();
    const QImage* known = pictures().object(address);
    setImage(known ? *known : QImage());
    if (known || address.isEmpty()) return;
    // The pixel size is captured now, since the reader mustn't touch the widget from its thread.
    request_ = std::make_unique<StoreRequest>(
        address, CachePolicy::freshCopy,
        [pixels = size() * devicePixelRatioF()](const QByteArray& body) { return readArtwork(body, pixels); },
        [this](const StoreRequest::Answer& answer) {
            request_.reset();
            const auto* picture = std::any_cast<QImage>(&answer.content);
            // With the address kept, setAddress would return early for the same one.
            if (!picture) return address_.clear();  // it is tried again when its row is shown anew
            // The cache owns its copy and may drop it at once, so the view is given the answer's
            // picture.
            pictures().insert(address_, new QImage(*picture), picture->sizeInBytes());
            setImage(*picture);
        });
}

void NetworkImageView::forgetPictures() {
    pictures().clear();
}

void NetworkImageView::paintEvent(QPaintEvent* event) {
    ImageView::paintEvent(event);
    if (!image().isNull()) return;
    QRectF place(0, 0, measure::icon, measure::icon);
    place.moveCenter(QRectF(rect()).center());
    QPainter painter(this);
    placeholder_.paint(painter, place, ThemeColor(ColorRole::Secondary).in(this));
}
