#pragma once

#include <QSize>

// A decoder that can't skip detail holds the whole picture for a moment. Phones take up to this many pixels.
inline constexpr qint64 mostDecodedPixels = 51'000'000;

inline qint64 pixelsOf(QSize size) {
    return qint64(size.width()) * size.height();
}

// In the same shape, and never larger than before.
inline QSize shrunkInto(QSize size, QSize room) {
    return size.scaled(room.boundedTo(size), Qt::KeepAspectRatio).expandedTo({1, 1});
}
