#include "platform/foundation/property_list.h"

#include <plist/plist.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <memory>
#include <unordered_map>
#include <utility>

#include "platform/foundation/background.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/property_list_check.h"
#include "platform/foundation/replace_file.h"

namespace {

struct PlistFree {
    void operator()(void* node) const { plist_free(node); }
};
using Node = std::unique_ptr<void, PlistFree>;

constexpr qint64 epochOfLists = 978307200;  // 2001-01-01, seconds since 1970

std::atomic<PropertyList::Watcher> currentWatcher = nullptr;

QVariant fromNode(plist_t node) {
    switch (plist_get_node_type(node)) {
        case PLIST_BOOLEAN: {
            uint8_t value = 0;
            plist_get_bool_val(node, &value);
            return value != 0;
        }
        case PLIST_UINT: {
            uint64_t value = 0;
            plist_get_uint_val(node, &value);
            return qlonglong(value);
        }
        case PLIST_REAL: {
            double value = 0;
            plist_get_real_val(node, &value);
            return value;
        }
        case PLIST_STRING: {
            const char* text = plist_get_string_ptr(node, nullptr);
            return text ? QString::fromUtf8(text) : QStringLiteral("");  // up to a zero, since no more would be written
        }
        case PLIST_DATE: {
            int32_t seconds = 0, microseconds = 0;
            plist_get_date_val(node, &seconds, &microseconds);
            return QDateTime::fromSecsSinceEpoch(epochOfLists + seconds).toUTC();
        }
        case PLIST_DATA: {
            uint64_t length = 0;
            const char* bytes = plist_get_data_ptr(node, &length);
            return QByteArray(bytes, qsizetype(length));
        }
        case PLIST_ARRAY: {
            QVariantList list;
            for (uint32_t i = 0, count = plist_array_get_size(node); i < count; ++i) {
                list.append(fromNode(plist_array_get_item(node, i)));
            }
            return list;
        }
        case PLIST_DICT: {
            QVariantMap map;
            plist_dict_iter next = nullptr;
            plist_dict_new_iter(node, &next);
            for (;;) {
                char* key = nullptr;
                plist_t value = nullptr;
                plist_dict_next_item(node, next, &key, &value);
                if (!value) {
                    free(key);
                    break;
                }
                map.insert(QString::fromUtf8(key), fromNode(value));
                free(key);
            }
            free(next);
            return map;
        }
        default:
            return {};
    }
}

// The value as a file gives it back, so that "does this change anything?" is a plain comparison.
QVariant normalised(const QVariant& value) {
    switch (value.typeId()) {
        case QMetaType::Bool:
        case QMetaType::Double:
        case QMetaType::QString:
        case QMetaType::QByteArray:
        case QMetaType::LongLong:
            return value;
        case QMetaType::Float:
            return value.toDouble();
        case QMetaType::Int:
        case QMetaType::UInt:
        case QMetaType::Long:
        case QMetaType::ULong:
        case QMetaType::ULongLong:
        case QMetaType::Short:
        case QMetaType::UShort:
            return value.toLongLong();
        case QMetaType::QDateTime:
            return QDateTime::fromSecsSinceEpoch(value.toDateTime().toSecsSinceEpoch()).toUTC();
        case QMetaType::QVariantList:
        case QMetaType::QStringList: {
            QVariantList list;
            for (const QVariant& item : value.toList()) {
                if (QVariant kept = normalised(item); kept.isValid()) list.append(kept);
            }
            return list;
        }
        case QMetaType::QVariantMap:
        case QMetaType::QVariantHash: {
            QVariantMap map;
            const QVariantMap given = value.toMap();
            for (auto item = given.begin(); item != given.end(); ++item) {
                if (QVariant kept = normalised(*item); kept.isValid()) map.insert(item.key(), kept);
            }
            return map;
        }
        default:
            return {};
    }
}

plist_t toNode(const QVariant& value) {
    switch (value.typeId()) {
        case QMetaType::Bool:
            return plist_new_bool(value.toBool());
        case QMetaType::LongLong: {
            const qlonglong number = value.toLongLong();
            if (number >= 0) return plist_new_uint(uint64_t(number));
            // The library makes unsigned numbers only, but reads negative ones.
            const QByteArray xml = "<plist><integer>" + QByteArray::number(number) + "</integer></plist>";
            plist_t node = nullptr;
            plist_from_xml(xml.constData(), uint32_t(xml.size()), &node);
            return node;
        }
        case QMetaType::Double:
            return plist_new_real(value.toDouble());
        case QMetaType::QString:
            return plist_new_string(value.toString().toUtf8().constData());
        case QMetaType::QByteArray: {
            const QByteArray bytes = value.toByteArray();
            return plist_new_data(bytes.constData(), uint64_t(bytes.size()));
        }
        case QMetaType::QDateTime:
            return plist_new_date(int32_t(value.toDateTime().toSecsSinceEpoch() - epochOfLists), 0);
        case QMetaType::QVariantList: {
            plist_t array = plist_new_array();
            for (const QVariant& item : value.toList()) plist_array_append_item(array, toNode(item));
            return array;
        }
        default: {
            plist_t dict = plist_new_dict();
            const QVariantMap map = value.toMap();
            for (auto item = map.begin(); item != map.end(); ++item) {
                plist_dict_set_item(dict, item.key().toUtf8().constData(), toNode(*item));
            }
            return dict;
        }
    }
}

class Counted {
  public:
    explicit Counted(std::atomic<int>& count) : count_(count) { count_++; }
    ~Counted() { count_--; }
    Counted(const Counted&) = delete;

  private:
    std::atomic<int>& count_;
};

PropertyList::State stateWith(const QVariant& root) {
    return root.isValid() ? PropertyList::State::good : PropertyList::State::missing;
}

}  // namespace

PropertyList& PropertyList::at(const QString& path) {
    static std::mutex mutex;
    static auto& lists = *new std::unordered_map<QString, std::unique_ptr<PropertyList>>;  // outlives every thread
    const QString clean = QDir::cleanPath(path);
    const std::lock_guard lock(mutex);
    std::unique_ptr<PropertyList>& list = lists[clean];
    if (!list) list.reset(new PropertyList(clean));
    return *list;
}

PropertyList::PropertyList(const QString& path)
    : path_(path), name_(QFile::encodeName(path)), before_(name_ + ".before") {}

void PropertyList::setWatcher(Watcher watcher) {
    currentWatcher = watcher;
}

void PropertyList::report(Event event) const {
    if (const Watcher watcher = currentWatcher) watcher(event, path_);
}

PropertyList::Stamp PropertyList::stampOfFile() const {
    if (path_.startsWith(u':')) return {.size = 0};  // a resource never changes
    struct stat info;
    if (::stat(name_.constData(), &info) != 0) return {};
    return {info.st_mtim.tv_sec, info.st_mtim.tv_nsec, info.st_size, info.st_ino};
}

void PropertyList::load() {
    const Stamp stamp = stampOfFile();
    if (std::exchange(stamp_, stamp) != stamp || state_ == State::unreadable) read();
    isKnown_ = true;
}

void PropertyList::read() {
    QFile file(path_);
    if (!file.open(QIODevice::ReadOnly)) return take({}, file.exists() ? State::unreadable : State::missing);
    const QByteArray bytes = file.readAll();
    if (file.error() != QFileDevice::NoError) return take({}, State::unreadable);
    plist_t parsed = nullptr;
    if (!bytes.isEmpty() && canBeParsed(bytes)) {
        const auto length = uint32_t(bytes.size());
        const auto parse = plist_is_binary(bytes.constData(), length) ? plist_from_bin : plist_from_xml;
        parse(bytes.constData(), length, &parsed);
    }
    const Node node(parsed);
    const QVariant root = node ? fromNode(node.get()) : QVariant();
    const bool isContainer = root.typeId() == QMetaType::QVariantMap || root.typeId() == QMetaType::QVariantList;
    take(isContainer ? root : QVariant(), isContainer ? State::good : State::damaged);
    // The power has failed before the disk had all of it.
    if (!isContainer && !settling_ && std::rename(before_.constData(), name_.constData()) == 0) load();
}

void PropertyList::take(const QVariant& stored, State state) {
    const std::lock_guard lock(memory_);
    if (root_ == stored_) root_ = stored;  // else that is still to be written
    stored_ = stored;
    state_ = state;
}

QVariant PropertyList::root() {
    if (MainThread::mayWait() || !isKnown_) {
        const std::lock_guard disk(disk_);
        load();
    } else if (!isLookedAt_.exchange(true)) {
        runInBackground([this] {
            const std::lock_guard disk(disk_);
            load();
            isLookedAt_ = false;
        });
    }
    const std::lock_guard lock(memory_);
    return root_;
}

bool PropertyList::change(const std::function<QVariant(const QVariant& root)>& edit) {
    constexpr std::chrono::milliseconds patience(100);
    const auto underWay = std::make_shared<Counted>(changes);
    std::unique_lock disk(disk_, std::defer_lock);
    if (MainThread::mayWait() || !isKnown_ || state_ != State::good) {
        disk.lock();
        load();
    } else {  // what somebody else has written meanwhile isn't to be undone
        const auto isRead = std::make_shared<std::promise<void>>();
        const std::future<void> answer = isRead->get_future();
        runInBackground([this, isRead] {
            const std::lock_guard lock(disk_);
            load();
            isRead->set_value();
        });
        answer.wait_for(patience);
    }
    {
        const std::lock_guard lock(memory_);
        const QVariant wanted = normalised(edit(root_));
        if (wanted == root_ && state_ == stateWith(wanted)) return true;
        root_ = wanted;
        if (!disk && std::exchange(isBeingSaved_, true)) return true;
    }
    if (disk) return save();

    const auto saved = std::make_shared<std::promise<bool>>();
    std::future<bool> answer = saved->get_future();
    runInBackground([this, saved, underWay] { saved->set_value(saveAll()); });
    return answer.wait_for(patience) != std::future_status::ready || answer.get();
}

// Answers for the first change.
bool PropertyList::saveAll() {
    const std::lock_guard disk(disk_);
    load();
    const bool saved = save();
    for (;; save()) {
        const std::lock_guard lock(memory_);
        if (root_ != stored_) continue;
        isBeingSaved_ = false;
        return saved;
    }
}

bool PropertyList::save() {
    std::unique_lock memory(memory_);
    const QVariant wanted = root_;
    memory.unlock();
    if (wanted == stored_ && state_ == stateWith(wanted)) return true;  // with an earlier one
    const bool written = wanted.isValid() ? write(wanted) : ::unlink(name_.constData()) == 0 || errno == ENOENT;
    if (written) stamp_ = stampOfFile();
    memory.lock();
    if (written) {
        stored_ = wanted;
        state_ = stateWith(wanted);
    } else if (root_ == wanted) {
        root_ = stored_;
    }
    memory.unlock();
    report(written ? Event::written : Event::notWritten);
    return written;
}

bool PropertyList::setAside() {
    if (std::rename(name_.constData(), (name_ + ".damaged").constData()) != 0) return false;
    load();
    report(Event::setAside);
    return true;
}

bool PropertyList::write(const QVariant& root) {
    const bool isUseless = state_ == State::damaged || (state_ == State::good && root.typeId() != stored_.typeId());
    if (state_ == State::unreadable || (isUseless && !setAside())) return false;
    const Node node(toNode(root));
    char* xml = nullptr;
    uint32_t length = 0;
    plist_to_xml(node.get(), &xml, &length);
    const std::unique_ptr<char, decltype(&std::free)> owned(xml, std::free);  // libplist has no lasting name for it
    return xml && length != 0 && replace({xml, qsizetype(length)});
}

bool PropertyList::replace(QByteArrayView bytes) {
    // The first file has none before it, a link stays a link, and not every disk can give a file two names.
    if (!settling_ && (QFileInfo(path_).isSymLink() || ::link(name_.constData(), before_.constData()) != 0)) {
        if (!replaceFile(path_, bytes)) return false;
        ::unlink(before_.constData());  // left by a process that was ended
        return true;
    }
    if (!std::exchange(settling_, true)) runInBackground([this] { settle(); });
    QFile file(path_ + ".new");
    const auto rights = QFile::permissions(path_) | QFile::ReadOwner | QFile::WriteOwner;
    const bool isOpen = file.open(QIODevice::WriteOnly, rights);
    file.setPermissions(rights);  // they may be fewer yet, and not every disk lets us
    const bool replaced = isOpen && file.write(bytes.data(), bytes.size()) == bytes.size() && file.flush() &&
                          std::rename((name_ + ".new").constData(), name_.constData()) == 0;
    if (!replaced) file.remove();
    return replaced;
}

// Waits until the disk has the newest file; then the one before can go.
void PropertyList::settle() {
    std::unique_lock lock(disk_);
    Stamp newest;
    bool stored = true;
    while (newest != stampOfFile()) {
        newest = stampOfFile();
        lock.unlock();
        QFile file(path_);
        stored = !file.open(QIODevice::ReadOnly) || waitForDisk(file.handle());
        lock.lock();
    }
    settling_ = false;
    if (stored) {
        ::unlink(before_.constData());
    } else if (std::rename(before_.constData(), name_.constData()) == 0) {
        report(Event::notWritten);
    }
}

PropertyList::State PropertyList::state() {
    root();
    return state_;
}

QVariantMap PropertyList::map() {
    return root().toMap();
}

QVariantList PropertyList::list() {
    const QVariant root = this->root();
    return root.typeId() == QMetaType::QVariantList ? root.toList() : QVariantList();
}

bool PropertyList::contains(const QString& key) {
    return map().contains(key);
}

QVariant PropertyList::value(const QString& key, const QVariant& fallback) {
    return map().value(key, fallback);
}

bool PropertyList::setValue(const QString& key, const QVariant& value) {
    return setValues({{key, value}});
}

bool PropertyList::setValues(const QVariantMap& values) {
    return changeMap([&](QVariantMap& map) {
        for (auto item = values.begin(); item != values.end(); ++item) {
            if (item->isValid()) {
                map.insert(item.key(), *item);
            } else {
                map.remove(item.key());
            }
        }
    });
}

bool PropertyList::remove(const QString& key) {
    return setValue(key, {});
}

bool PropertyList::setMap(const QVariantMap& map) {
    return change([&](const QVariant&) { return map; });
}

bool PropertyList::setList(const QVariantList& list) {
    return change([&](const QVariant&) { return list; });
}

bool PropertyList::removeFile() {
    return change([](const QVariant&) { return QVariant(); });
}

bool PropertyList::changeMap(const std::function<void(QVariantMap&)>& edit) {
    return change([&](const QVariant& root) {
        QVariantMap map = root.toMap();
        edit(map);
        return map;
    });
}

bool PropertyList::changeList(const std::function<void(QVariantList&)>& edit) {
    return change([&](const QVariant& root) {
        QVariantList list = root.toList();
        edit(list);
        return list;
    });
}
