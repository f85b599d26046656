#include "app/library/files/growth_watcher.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <QFile>

#include "app/library/file_entry.h"

GrowthWatcher::GrowthWatcher(QObject* parent)
    : QObject(parent), handle_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)), notifier_(QSocketNotifier::Read) {
    if (handle_ < 0) return;
    notifier_.setSocket(handle_);
    notifier_.setEnabled(true);
    pause_.setSingleShot(true);
    pause_.setInterval(1000);
    // Each piece of a copy is news. They are left where they are until it is time to look.
    connect(&notifier_, &QSocketNotifier::activated, this, [this] {
        notifier_.setEnabled(false);
        pause_.start();
    });
    connect(&pause_, &QTimer::timeout, this, [this] {
        const bool hasGrown = takeNews();
        notifier_.setEnabled(true);
        if (hasGrown) emit grown();
    });
}

GrowthWatcher::~GrowthWatcher() {
    notifier_.setEnabled(false);
    if (handle_ >= 0) close(handle_);
}

void GrowthWatcher::watch(const QByteArray& folder) {
    if (folder_ >= 0) inotify_rm_watch(handle_, folder_);
    folder_ = inotify_add_watch(handle_, folder.constData(), IN_MODIFY | IN_CLOSE_WRITE | IN_ONLYDIR);
}

// Our stores, which lie in such folders too, are none.
bool GrowthWatcher::takeNews() {
    bool isNews = false;
    alignas(inotify_event) char buffer[16 << 10];
    for (ssize_t size; (size = read(handle_, buffer, sizeof buffer)) > 0;) {
        for (ssize_t at = 0; at < size;) {
            const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
            isNews |= event->len > 0 && isShown(QFile::decodeName(event->name));
            at += ssize_t(sizeof(inotify_event) + event->len);
        }
    }
    return isNews;
}
