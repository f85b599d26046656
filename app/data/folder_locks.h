#pragma once

#include <QList>
#include <QSet>
#include <QStringList>
#include <functional>

class QObject;

// The folders that their passcode guards. Who asks may have to wait for disks, so they are for any thread but the main
// one. A locked folder on a disk that is away holds up nobody.
class FolderLocks {
  public:
    static bool areAny();  // at once
    // Whether this path or address names a file in one, however deep. Patterns of pictures may fit any. It may wait,
    // too.
    static bool guard(const QString& file);
    // For the main thread: which of them do. It hears of each as soon as its disk has told, and of the files of a
    // folder together if there are many; those that come first are asked first.
    using Found = std::function<void(const QStringList& asked, const QSet<QString>& locked)>;
    static void find(QObject* owner, const QStringList& files, const Found& found);

    // On the main thread, when the passcode was switched on or off, a folder locked or unlocked, or something has
    // moved, which may lie in a locked folder now.
    static constexpr char changed[] = "FolderLocksChanged";
    static void haveChanged();  // any thread

    // Links may lead round a lock, so it also counts where things really lie.
    struct Place {
        QString path, real;
        bool isThere;
        static Place of(const QString& path);
        Place entry(const QString& name) const { return {path + u'/' + name, real + u'/' + name, true}; }  // but a link
    };

    FolderLocks();
    bool isEmpty() const { return folders_.isEmpty(); }
    QByteArrayList onDisk() const;  // where they really lie, as far as their disks have told
    // Whether the passcode is needed there, for whoever is in the folder `from` already.
    bool hold(const Place& place, const Place& from = {}) const;
    bool lieIn(const Place& folder) const;  // one of them does, or is this folder

  private:
    QStringList folders_;
};
