#include "app/transfer/progress_text.h"

namespace {

QString sizeText(qint64 bytes) {
    if (bytes > 1 << 20) return QString::number(double(bytes) / (1 << 20), 'f', 3) + u'M';
    if (bytes > 1 << 10) return QString::number(double(bytes) / (1 << 10), 'f', 1) + "KB";
    return QString::number(bytes) + u'B';
}

}  // namespace

QString progressText(qint64 size, qint64 length, const QString& separator) {
    return length > 0 ? sizeText(size) + separator + sizeText(length) : sizeText(size);
}
