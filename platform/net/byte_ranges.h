#pragma once

#include <QByteArray>
#include <QList>
#include <optional>

struct ByteRange {
    qint64 first = 0, length = 0;
};

// What the value of a "Range" header asks of a file of this size. No answer when the header is to be ignored and the
// whole file sent; an empty one when nothing of what it asks for exists.
std::optional<QList<ByteRange>> byteRanges(const QByteArray& header, qint64 size);
