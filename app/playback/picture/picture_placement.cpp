#include "app/playback/picture/picture_placement.h"

double pictureShape(PictureAspect aspect, double filmAspect, QSize pixels) {
    switch (aspect) {
        case PictureAspect::square:
            return 1;
        case PictureAspect::fourToThree:
            return 4.0 / 3;
        case PictureAspect::sixteenToNine:
            return 16.0 / 9;
        case PictureAspect::source:
            break;
    }
    if (filmAspect > 0) return filmAspect;
    return pixels.isEmpty() ? 1 : double(pixels.width()) / pixels.height();
}

QRectF picturePlacement(QSizeF view, double shape, bool fills) {
    if (view.isEmpty() || !(shape > 0)) return {};
    const bool spansWidth = (view.width() / view.height() < shape) != fills;
    const QSizeF size =
        spansWidth ? QSizeF(view.width(), view.width() / shape) : QSizeF(view.height() * shape, view.height());
    return {QPointF((view.width() - size.width()) / 2, (view.height() - size.height()) / 2), size};
}
