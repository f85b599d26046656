#include "app/data/arriving_files.h"

#include <mutex>

namespace {

struct {
    std::mutex mutex;
    QSet<QString> growing, paused;
    QHash<QString, qint64> wholeSizes;
} arriving;

}  // namespace

void ArrivingFiles::set(const QSet<QString>& growing, const QSet<QString>& paused,
                        const QHash<QString, qint64>& wholeSizes) {
    const std::lock_guard lock(arriving.mutex);
    arriving.growing = growing;
    arriving.paused = paused;
    arriving.wholeSizes = wholeSizes;
}

bool ArrivingFiles::hold(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.growing.contains(key);
}

bool ArrivingFiles::lackRest(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.growing.contains(key) || arriving.paused.contains(key);
}

qint64 ArrivingFiles::wholeSize(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.wholeSizes.value(key);
}
