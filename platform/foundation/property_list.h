#pragma once

#include <QString>
#include <QVariant>
#include <atomic>
#include <functional>
#include <mutex>

// One property-list file, shared by everybody who reads or changes it.
//
// The root is a QVariantMap or a QVariantList; inside are QString, bool, qlonglong, double, QDateTime (whole
// seconds, UTC), QByteArray, maps and lists. XML and binary files are read, XML is written.
//
// Any thread may call any function, and no two writers undo each other. The main thread doesn't wait for a disk that is
// late, except when it is the first to ask for this list, or changes one that isn't good: it gets what is known, while
// the file is looked at for its next question, and its changes are written meanwhile, before the application ends.
//
// The file is replaced in one step, and nobody waits until the disk has it for good: the earlier one stays beside it so
// long (its name gets ".before"), for the case that the power fails. A change that changes nothing isn't written, and
// nothing is ever written over a file that exists but couldn't be read. A file that is damaged, or has the other kind
// of root, is set aside by the next change (its name gets ".damaged"), and the list starts anew.
class PropertyList {
  public:
    enum class State {
        missing,     // no such file; it is made by the first change
        good,        //
        damaged,     // what it holds is no property list
        unreadable,  // the disk doesn't hand it over: changes fail until it does
    };

    // For the one who tells the user. It is called on the thread of the change, and must not touch any list.
    enum class Event { written, notWritten, setAside };
    using Watcher = void (*)(Event event, const QString& path);
    static void setWatcher(Watcher watcher);

    // Whether a change of any list is still on its way to the disk.
    static bool isAnyChanging() { return changes > 0; }

    // The one object of this process for this file. It lives as long as the process.
    static PropertyList& at(const QString& path);

    const QString& path() const { return path_; }
    State state();

    // What the file holds now; empty when it is not good, or of the other kind.
    QVariantMap map();
    QVariantList list();
    bool contains(const QString& key);
    QVariant value(const QString& key, const QVariant& fallback = {});

    // These answer whether the file holds the wanted value; if not, the list is as before. An invalid value removes its
    // key. A disk that is late gets the benefit of the doubt: that it refuses the change is only told to the watcher.
    bool setValue(const QString& key, const QVariant& value);
    bool setValues(const QVariantMap& values);
    bool remove(const QString& key);
    bool setMap(const QVariantMap& map);
    bool setList(const QVariantList& list);
    bool removeFile();

    // Reads, lets `edit` change it, and writes, all in one go. `edit` must not touch this same list, nor wait for
    // anything.
    bool changeMap(const std::function<void(QVariantMap&)>& edit);
    bool changeList(const std::function<void(QVariantList&)>& edit);

    PropertyList(const PropertyList&) = delete;
    PropertyList& operator=(const PropertyList&) = delete;

  private:
    struct Stamp {  // tells whether somebody else has replaced the file
        qint64 seconds = -1, nanoseconds = -1, size = -1;
        quint64 inode = 0;
        bool operator==(const Stamp&) const = default;
    };

    explicit PropertyList(const QString& path);
    QVariant root();
    bool change(const std::function<QVariant(const QVariant& root)>& edit);
    void report(Event event) const;

    // With the disk's mutex.
    Stamp stampOfFile() const;
    void load();
    void read();
    void take(const QVariant& stored, State state);
    bool save();
    bool write(const QVariant& root);
    bool replace(QByteArrayView bytes);
    void settle();
    bool setAside();

    bool saveAll();

    static inline std::atomic<int> changes = 0;  // of all lists, under way

    const QString path_;
    const QByteArray name_, before_;  // as the system calls them

    std::mutex disk_;        // held while the file is read or written
    bool settling_ = false;  // the earlier file is there, and will go when the disk has the new one
    Stamp stamp_;
    QVariant stored_;  // what the file holds; changed with both

    std::mutex memory_;  // never held while a disk is asked
    QVariant root_;      // with what is still to be written
    bool isBeingSaved_ = false;
    std::atomic<State> state_ = State::missing;
    std::atomic<bool> isKnown_ = false, isLookedAt_ = false;
};
