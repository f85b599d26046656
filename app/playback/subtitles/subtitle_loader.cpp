/*
 * Works through the places where an item's subtitles may be, one file at a time, and reports those
 * that can be read. beginningOf settles what it can without a server, load takes that over, and
 * findNext runs findIn in the background again and again until no places are left. Background work
 * gets its own copies of the item and the places, and its results enter the loader's state through
 * take. nextTurn makes running work obsolete, both by its number and by its cancel token.
 */
#include "app/playback/subtitles/subtitle_loader.h"

#include "app/data/file_settings_record.h"
#include "app/data/settings_store.h"
#include "app/playback/remote_file.h"
#include "app/playback/subtitles/remote_subtitle.h"
#include "engine/base/cancel_token.h"
#include "engine/subtitles/subtitles.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/text_encoding.h"

namespace {

constexpr char automatic[] = "Auto Detect";

// An empty path when it makes no sense. With the wrong encoding a file may make none at all.
Utf8Subtitle readable(const QString& file, const QString& encoding, OtherCopies others) {
    const QString preferred = SettingsStore::text("SRTEncodingMethod");
    // Decoding alone isn't enough: the copy counts once load_subtitle_file accepts it too. The
    // second attempt overwrites the copy of the first, as both have the same name.
    for (const QString& tried : {encoding, QString(automatic)}) {
        const Utf8Subtitle copy = subtitleAsUtf8(file, tried, preferred, others);
        if (!copy.path.isEmpty() && load_subtitle_file(copy.path.toStdString(), 0, "UTF-8")) return copy;
    }
    return {};
}

// The empty key of the encodings goes through `now` as well, which has to return it unchanged, or
// the film's kept encoding is no longer found.
template <typename Value>
QHash<QString, Value> moved(const QHash<QString, Value>& files, const SubtitleLoader::PresentPath& now) {
    QHash<QString, Value> moved;
    for (auto file = files.begin(); file != files.end(); ++file) moved.insert(now(file.key()), *file);
    return moved;
}

// Only the first file inherits what is kept for the film under the empty name. Further ones
// without a choice of their own get an empty string, which means automatic.
QString encodingOf(const QString& file, const SubtitleLoader::Item& item, bool isFirst) {
    return item.encodings.value(file, isFirst ? item.encodings.value({}) : QString());
}

// The one to read comes first.
QList<QStringList> placesOf(const SubtitleLoader::Item& item) {
    QList<FilmSubtitle> files = item.files;
    if (files.isEmpty()) return {};
    // The others keep their order: with A, B, C and index 2 it becomes C, A, B.
    files.move(item.choice.fileAmong(files), 0);
    QList<QStringList> places;
    for (const FilmSubtitle& one : files) places << QStringList{one.file};
    return places;
}

// A file whose copy has no path can't be read. Without a file, the search has come to its end.
struct Found {
    QString file;
    Utf8Subtitle copy;
    QList<QStringList> others;
};

// The next one that can be read, or else the first that should hold subtitles but can't.
Found findIn(QList<QStringList> places, SubtitleLoader::Item item, bool isFirst,
             const std::shared_ptr<cancel_token>& cancel = nullptr) {
    // Whoever opens a film from a list of his own doesn't know what lies beside it.
    if (isFirst && item.files.isEmpty()) {
        // A listing replaces the guessed places even when it is empty, and then the loop below has
        // nothing to do. Without one the guesses are tried.
        if (const auto files = subtitlesOnServer(item.url, cancel)) {
            item.files = *files;
            places = placesOf(item);
        }
    }
    const bool isLocal = Paths::isLocal(item.url);
    // Later searches must leave the copies of this film's earlier files in place.
    const OtherCopies others = isFirst ? OtherCopies::go : OtherCopies::stay;
    QString unreadable;
    while (!places.isEmpty()) {
        const QStringList next = places.takeFirst();
        const QString file = isLocal ? next.value(0) : fetchSubtitle(next, cancel, others, item.origin);
        if (file.isEmpty() || (isLocal && isVobSub(file))) continue;  // the engine opens those by itself
        // A fetched one is handed on as it is, with its own path in place of a copy's and no
        // encoding.
        if (isVobSub(file)) return {file, {.path = file}, places};
        const Utf8Subtitle copy = readable(file, encodingOf(file, item, isFirst), others);
        if (!copy.path.isEmpty()) return {file, copy, places};
        // Such a text may tell who made the film, and some web servers answer any address with a page.
        const bool isMeant = !file.endsWith(".txt", Qt::CaseInsensitive) && !item.files.isEmpty();
        // Remembered, but the search goes on: if A.srt makes no sense and B.srt does, B.srt is
        // returned. Guessed addresses don't count, as item.files is empty for them.
        if (isFirst && isMeant && unreadable.isEmpty()) unreadable = file;
    }
    return {unreadable, {}, {}};
}

}  // namespace

SubtitleLoader::Beginning SubtitleLoader::beginningOf(const Item& item) {
    const QList<QStringList> places = placesOf(item);
    if (places.isEmpty()) return {.item = item, .others = {guessedSubtitles(item.url)}};
    if (!Paths::isLocal(item.url)) {
        // Safe to index, since placesOf gives each file a list of exactly one address.
        const QString& first = places[0][0];
        const QString coming = isSurelyText(first) ? remoteFileName(first) : QString();
        return {.item = item, .coming = coming, .others = places};
    }
    // Here the address is local and the files are known, so findIn neither lists a server's folder
    // nor fetches anything.
    const Found found = findIn(places, item, true);
    return {.item = item, .file = found.file, .copy = found.copy, .others = found.others};
}

SubtitleLoader::SubtitleLoader(QObject* parent) : QObject(parent), cancel_(std::make_shared<cancel_token>()) {
    // The application waits for its background work before it ends.
    connect(qApp, &QCoreApplication::aboutToQuit, this, &SubtitleLoader::nextTurn);
}

SubtitleLoader::~SubtitleLoader() {
    cancel_->cancel();
}

// Running work holds the old token by a pointer of its own and sees it cancelled. Work that starts
// later gets the new one.
void SubtitleLoader::nextTurn() {
    turn_++;
    cancel_->cancel();
    cancel_ = std::make_shared<cancel_token>();
}

void SubtitleLoader::load(const Beginning& beginning) {
    item_ = beginning.item;
    places_ = beginning.others;
    // This comes before findNext, which takes an empty file_ to mean that the first file is still
    // wanted. No found signal is sent for this file, as its copy is already in the beginning.
    if (!beginning.file.isEmpty()) take(beginning.file, beginning.copy);
    findNext();
}

// The way knows them by the names of their copies, which stay when the files get others.
void SubtitleLoader::use(const QString& name) {
    for (auto file = read_.begin(); file != read_.end(); ++file)
        if (file->path.section('/', -1) == name) file_ = file.key();
}

// There is room for one, and the next opening takes it for the file that it begins with.
void SubtitleLoader::keepEncodingFor(const TrackChoice& choice) const {
    QList<FilmSubtitle> files = item_.files;
    // Files that couldn't be read go before the choice is made, so that it falls on one that has a
    // copy.
    files.removeIf([this](const FilmSubtitle& one) { return !read_.contains(one.file); });
    if (!files.isEmpty()) keepEncoding(files[choice.fileAmong(files)].file);
}

void SubtitleLoader::keepEncoding(const QString& file) const {
    if (item_.fileKey.isEmpty()) return;
    // An empty choice is stored as "0", which encoding() and the reading of files both take for
    // automatic.
    const QString chosen = item_.encodings.value(file), kept = chosen.isEmpty() ? "0" : chosen;
    FileSettingsRecord::change(item_.fileKey,
                               [&](FileSettingsRecord& record) { record[FileSettingsRecord::encodingMethod] = kept; });
}

void SubtitleLoader::Item::follow(const PresentPath& now, const QString& key) {
    fileKey = key;
    for (FilmSubtitle& one : files) one.file = now(one.file);
    encodings = moved(encodings, now);
}

// The copy keeps its path, since only the original has moved.
void SubtitleLoader::Beginning::follow(const PresentPath& now, const QString& fileKey) {
    item.follow(now, fileKey);
    file = now(file);
    for (QStringList& places : others)
        for (QString& place : places) place = now(place);
}

void SubtitleLoader::follow(const PresentPath& now, const QString& fileKey) {
    item_.follow(now, fileKey);
    file_ = now(file_);
    read_ = moved(read_, now);
}

void SubtitleLoader::readSubtitlesIn(const QString& encoding) {
    // A search that is dropped here loses no places: places_ changes only when a result is
    // accepted, so the next findNext starts from the same ones.
    nextTurn();
    // While no file is found, file_ is empty and the choice is kept under the empty name, from
    // which the first file takes it.
    item_.encodings[file_] = encoding;
    keepEncoding(file_);
    if (file_.isEmpty()) return findNext();
    runInBackground(
        this, [file = file_, encoding] { return readable(file, encoding, OtherCopies::stay); },
        [this, turn = turn_](const Utf8Subtitle& copy) {
            if (turn != turn_) return;
            take(file_, copy);
            if (!copy.path.isEmpty()) emit found(copy.path, true);
            findNext();
        });
}

// The one to read comes before the others.
void SubtitleLoader::findNext() {
    if (places_.isEmpty()) return;
    // Everything is captured by value, because the members may change while the search runs.
    const auto find = [item = item_, places = places_, isFirst = file_.isEmpty(), cancel = cancel_] {
        return findIn(places, item, isFirst, cancel);
    };
    runInBackground(this, find, [this, turn = turn_](const Found& next) {
        if (turn != turn_) return;
        places_ = next.others;
        // The chain ends here. It is a failure only if no file at all could be read.
        if (next.file.isEmpty()) return read_.isEmpty() ? emit failed() : void();
        take(next.file, next.copy);
        if (!next.copy.path.isEmpty()) emit found(next.copy.path, false);
        // A receiver of found may have asked for another encoding. That starts a turn with a
        // search of its own, and a second one must not run beside it.
        if (turn == turn_) findNext();
    });
}

void SubtitleLoader::take(const QString& file, const Utf8Subtitle& copy) {
    // The first file becomes the one that encodings are chosen for, and what was kept for the film
    // is entered under its name.
    if (file_.isEmpty()) {
        file_ = file;
        item_.encodings[file] = encodingOf(file, item_, true);
    }
    if (!copy.path.isEmpty()) read_[file] = copy;
    // Once any file has been read this stays empty, even if a later one fails. It is set before
    // failed is emitted, so that receivers can ask for it.
    unreadable_ = read_.isEmpty() ? file.section('/', -1) : QString();
    if (copy.path.isEmpty()) emit failed();
}

QString SubtitleLoader::encoding() const {
    const QString chosen = item_.encodings.value(file_);
    return chosen.isEmpty() || chosen == "0" ? automatic : chosen;
}

QString SubtitleLoader::encodingText() const {
    if (encoding() != automatic) return TextEncodings::shownName(encoding());
    // Empty for a file that hasn't been read, and for fetched pictures, whose copy names no
    // encoding.
    const QString detected = read_.value(file_).encoding;
    return detected.isEmpty() ? localized(automatic)
                              : TextEncodings::shownName(detected) + " (" + localized("Auto") + ')';
}
