#include "app/library/files/folder_watcher.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <QFile>
#include <cerrno>

#include "app/data/library_paths.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"

namespace {

constexpr uint32_t entries = IN_CREATE | IN_DELETE | IN_MOVE, growth = IN_MODIFY | IN_CLOSE_WRITE;
constexpr int soon = 300, whileGrowing = 1000;  // each piece of a copy is news

}  // namespace

// The system's. It is closed when nobody asks the disk for it any more.
class FolderWatcher::Queue {
  public:
    ~Queue() { close(handle); }

    const int handle = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
};

FolderWatcher::FolderWatcher(const QString& folder, const QString& top, QObject* parent)
    : QObject(parent),
      folder_(folder),
      top_(top),
      queue_(std::make_shared<const Queue>()),
      notifier_(queue_->handle, QSocketNotifier::Read) {
    notifier_.setEnabled(false);
    pause_.setSingleShot(true);
    pause_.setInterval(soon);
    connect(&notifier_, &QSocketNotifier::activated, this, [this] {
        notifier_.setEnabled(false);  // it stays where it is until it is time to look
        pause_.start();
    });
    connect(&pause_, &QTimer::timeout, this, [this] { look(takeNews()); });
    look(News::none);
}

// The names may lead to other folders than before. One that moves doesn't hear of it itself: those above it do.
void FolderWatcher::look(News news) {
    const auto follow = [queue = queue_, folder = folder_, top = top_, before = found_.value_or(Found()).allIds] {
        const auto watch = [&](const QString& path, uint32_t events) {
            return inotify_add_watch(queue->handle, DiskNames::pathOnDisk(path).constData(), events | IN_ONLYDIR);
        };
        Found found{watch(folder, entries | growth | IN_ATTRIB)};
        found.isThere = found.id >= 0 || (errno != ENOENT && errno != ENOTDIR);
        found.allIds.insert(found.id);
        for (QString above = folder; above.size() > top.size();) {
            above = above.left(above.lastIndexOf(u'/'));
            found.allIds.insert(watch(above, entries));
        }
        for (const int id : before - found.allIds) inotify_rm_watch(queue->handle, id);
        return found;
    };
    runInBackground(this, follow, [this, news](const Found& found) {
        const bool isOther = found_ && *found_ != found;
        found_ = found;
        pause_.setInterval(news == News::growth ? whileGrowing : soon);
        notifier_.setEnabled(true);
        if (isOther || news != News::none) emit changed(!isOther && news == News::growth);
    });
}

// Our stores, which lie in such folders too, are none.
FolderWatcher::News FolderWatcher::takeNews() {
    News news = News::none;
    alignas(inotify_event) char buffer[16 << 10];
    for (ssize_t size; (size = read(queue_->handle, buffer, sizeof buffer)) > 0;) {
        for (ssize_t at = 0; at < size;) {
            const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
            at += ssize_t(sizeof(inotify_event) + event->len);
            if (event->wd != found_->id || (event->len > 0 && !LibraryPaths::isListed(QFile::decodeName(event->name))))
                continue;
            news = std::max(news, event->mask & growth ? News::growth : News::change);
        }
    }
    return news;
}
