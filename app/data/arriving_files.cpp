#include "app/data/arriving_files.h"

#include <mutex>

namespace {

struct {
    std::mutex mutex;
    QSet<QString> growing, paused;
} arriving;

}  // namespace

void ArrivingFiles::set(const QSet<QString>& growing, const QSet<QString>& paused) {
    const std::lock_guard lock(arriving.mutex);
    arriving.growing = growing;
    arriving.paused = paused;
}

bool ArrivingFiles::hold(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.growing.contains(key);
}

bool ArrivingFiles::lackRest(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.growing.contains(key) || arriving.paused.contains(key);
}
