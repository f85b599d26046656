/*
 * Reads an HTTP Range header into stretches clipped to the file, in the header's order, neither
 * sorted nor merged.
 */
#include "platform/net/byte_ranges.h"

#include <QRegularExpression>
#include <algorithm>

std::optional<QList<ByteRange>> byteRanges(const QByteArray& header, qint64 size) {
    constexpr int mostRanges = 64;
    // At most 18 digits fit a qint64, so last + 1 can't overflow.
    static const QRegularExpression form(R"(^\s*(\d{0,18})-(\d{0,18})\s*$)");
    if (!header.toLower().startsWith("bytes=") || header.count(',') >= mostRanges) return {};
    QList<ByteRange> ranges;
    for (const QString& text : QString::fromLatin1(header.mid(6)).split(u',')) {
        const QRegularExpressionMatch match = form.match(text);
        const bool hasFirst = match.capturedLength(1) > 0, hasLast = match.capturedLength(2) > 0;
        qint64 first = match.captured(1).toLongLong();
        const qint64 last = match.captured(2).toLongLong();
        if ((!hasFirst && !hasLast) || (hasLast && last < first)) return {};
        // Of 1000 bytes, "-200" gives {800, 200}, "900-" gives {900, 100}, "0-1999" gives {0,
        // 1000} and "1000-" nothing.
        if (!hasFirst) first = std::max<qint64>(0, size - last);  // so many from the end
        const qint64 end = hasFirst && hasLast ? std::min(size, last + 1) : size;
        if (first < end) ranges.append({first, end - first});
    }
    return ranges;
}
