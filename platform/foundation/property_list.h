#pragma once

#include <QString>
#include <QVariant>
#include <functional>
#include <mutex>

// One property-list file, shared by everybody who reads or changes it.
//
// The root is a QVariantMap or a QVariantList; inside are QString, bool, qlonglong, double, QDateTime (whole
// seconds, UTC), QByteArray, maps and lists. XML and binary files are read, XML is written.
//
// Any thread may call any function. A change holds the mutex over reading, changing and writing, so two writers never
// undo each other. The file is replaced in one step, and nobody waits until the disk has it: the earlier one stays
// beside it so long (its name gets ".before"), for the case that the power fails. A change that changes nothing isn't
// written, and nothing is ever written over a file that exists but couldn't be read. A file that is damaged, or has the
// other kind of root, is set aside by the next change (its name gets ".damaged"), and the list starts anew.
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

    // The one object of this process for this file. It lives as long as the process.
    static PropertyList& at(const QString& path);

    const QString& path() const { return path_; }
    State state();

    // What the file holds now; empty when it is not good, or of the other kind.
    QVariantMap map();
    QVariantList list();
    bool contains(const QString& key);
    QVariant value(const QString& key, const QVariant& fallback = {});

    // These answer whether the file now holds the wanted value. An invalid value removes its key.
    bool setValue(const QString& key, const QVariant& value);
    bool setValues(const QVariantMap& values);
    bool remove(const QString& key);
    bool setMap(const QVariantMap& map);
    bool setList(const QVariantList& list);

    // Reads, lets `change` edit, and writes, all in one go. `change` must not touch this same list.
    bool changeMap(const std::function<void(QVariantMap&)>& change);
    bool changeList(const std::function<void(QVariantList&)>& change);

    PropertyList(const PropertyList&) = delete;
    PropertyList& operator=(const PropertyList&) = delete;

  private:
    struct Stamp {  // tells whether somebody else has replaced the file
        qint64 seconds = -1, nanoseconds = -1, size = -1;
        quint64 inode = 0;
        bool operator==(const Stamp&) const = default;
    };

    explicit PropertyList(const QString& path);
    Stamp stampOfFile() const;
    void load();
    bool store(const QVariant& root);
    bool write(const QVariant& root);
    bool replace(QByteArrayView bytes);
    void settle();
    bool setAside();
    void report(Event event) const;

    const QString path_;
    const QByteArray name_, before_;  // as the system calls them
    std::mutex mutex_;
    bool settling_ = false;  // the earlier file is there, and will go when the disk has the new one
    State state_ = State::missing;
    Stamp stamp_;
    QVariant root_;
};
