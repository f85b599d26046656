#include "app/data/arriving_files.h"

#include <mutex>

namespace {

struct {
    std::mutex mutex;
    QSet<QString> keys;
} arriving;

}  // namespace

void ArrivingFiles::set(const QSet<QString>& keys) {
    const std::lock_guard lock(arriving.mutex);
    arriving.keys = keys;
}

bool ArrivingFiles::hold(const QString& key) {
    const std::lock_guard lock(arriving.mutex);
    return arriving.keys.contains(key);
}
