#pragma once

#include <QObject>
#include <QSet>
#include <QSocketNotifier>
#include <QTimer>
#include <memory>
#include <optional>

// Hears what becomes of a folder, and of what lists show in it. Its disk is only asked in the background. Main thread.
class FolderWatcher : public QObject {
    Q_OBJECT
  public:
    // `top` is the last of the folders above it that may get another name.
    FolderWatcher(const QString& folder, const QString& top, QObject* parent = nullptr);

    bool isThere() const { return !found_ || found_->isThere; }

  signals:
    // Entries have come or gone, or the folder has. Or somebody is only writing files in it: that is told once a
    // second, and once more when all is written.
    void changed(bool hasOnlyGrown);

  private:
    enum class News { none, growth, change };
    struct Found {
        int id = -1;       // of the folder, in the queue
        QSet<int> allIds;  // also of those above it
        bool isThere = true;
        bool operator==(const Found&) const = default;
    };
    class Queue;

    void look(News news);
    News takeNews();

    const QString folder_, top_;
    const std::shared_ptr<const Queue> queue_;
    std::optional<Found> found_;
    QSocketNotifier notifier_;
    QTimer pause_;
};
