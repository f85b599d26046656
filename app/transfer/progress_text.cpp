/*
 * Writes byte counts as short text in steps of 1024, and adds the full length where it is known.
 */
#include "app/transfer/progress_text.h"

#include "platform/foundation/decimal_text.h"

namespace {

QString sizeText(qint64 bytes) {
    // Exactly 1 << 20 bytes isn't above this limit and is given in KB, as 1024.
    if (bytes > 1 << 20) return decimalText(double(bytes) / (1 << 20), 3) + u'M';
    if (bytes > 1 << 10) return decimalText(double(bytes) / (1 << 10), 1) + "KB";
    return QString::number(bytes) + u'B';
}

}  // namespace

QString progressText(qint64 size, qint64 length, const QString& separator) {
    return length > 0 ? sizeText(size) + separator + sizeText(length) : sizeText(size);
}
