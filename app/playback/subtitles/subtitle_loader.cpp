#include "app/playback/subtitles/subtitle_loader.h"

#include "app/data/file_settings_record.h"
#include "app/data/settings_store.h"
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
    for (const QString& tried : {encoding, QString(automatic)}) {
        const Utf8Subtitle copy = subtitleAsUtf8(file, tried, preferred, others);
        if (!copy.path.isEmpty() && load_subtitle_file(copy.path.toStdString(), 0, "UTF-8")) return copy;
    }
    return {};
}

}  // namespace

SubtitleLoader::SubtitleLoader(QObject* parent) : QObject(parent), cancel_(std::make_shared<cancel_token>()) {
    // The application waits for its background work before it ends.
    connect(qApp, &QCoreApplication::aboutToQuit, this, &SubtitleLoader::nextTurn);
}

SubtitleLoader::~SubtitleLoader() {
    cancel_->cancel();
}

void SubtitleLoader::nextTurn() {
    turn_++;
    cancel_->cancel();
    cancel_ = std::make_shared<cancel_token>();
}

void SubtitleLoader::load(const Item& item) {
    forget();
    item_ = item;
    findNext();
}

void SubtitleLoader::forget() {
    nextTurn();
    item_ = {};
    places_.reset();
    file_.clear();
    detected_.clear();
    unreadable_.clear();
}

void SubtitleLoader::use(const QString& name) {
    for (const QString& file : detected_.keys())
        if (file.section('/', -1) == name) file_ = file;
}

void SubtitleLoader::readSubtitlesIn(const QString& encoding) {
    nextTurn();
    item_.encoding = encoding;
    if (!item_.fileKey.isEmpty())
        FileSettingsRecord::change(
            item_.fileKey, [&](FileSettingsRecord& record) { record[FileSettingsRecord::encodingMethod] = encoding; });
    if (file_.isEmpty()) return findNext();
    runInBackground(
        this, [file = file_, encoding] { return readable(file, encoding, OtherCopies::stay); },
        [this, turn = turn_](const Utf8Subtitle& copy) {
            if (turn == turn_) takeFile(file_, copy, false);
        });
}

SubtitleLoader::Places SubtitleLoader::placesFor(const Item& item) {
    Places places;
    if (Paths::isLocal(item.url)) {
        for (const QString& file : subtitlesBeside(Paths::fromUrl(item.url)))
            if (!isVobSub(file)) places << QStringList{file};  // the engine opens those by itself
        return places;
    }
    for (const QString& file : remoteSubtitlesWithLanguage(item.url, item.listed)) places << QStringList{file};
    if (places.isEmpty()) places << remoteSubtitleAddresses(item.url, item.listed);
    return places;
}

// The first one is shown before the others are read.
void SubtitleLoader::findNext() {
    struct Found {
        QString file;
        Utf8Subtitle copy;
        Places others;
    };
    const bool isFurther = !detected_.isEmpty();
    const auto find = [item = item_, known = places_, isFurther, cancel = cancel_]() -> Found {
        Places places = known ? *known : placesFor(item);
        const bool isLocal = Paths::isLocal(item.url);
        const OtherCopies others = isFurther ? OtherCopies::stay : OtherCopies::go;
        while (!places.isEmpty()) {
            const QStringList next = places.takeFirst();
            const QString file = isLocal ? next.value(0) : fetchSubtitle(next, cancel, others);
            if (file.isEmpty()) continue;
            if (!isLocal && isVobSub(file)) return {file, {.path = file}, places};
            const Utf8Subtitle copy = readable(file, isFurther ? QString() : item.encoding, others);
            // Some web servers answer any address that is guessed with a page.
            const bool isMeant = isLocal || !item.listed.isEmpty();
            if (!copy.path.isEmpty() || (isMeant && !isFurther)) return {file, copy, places};
        }
        return {};
    };
    runInBackground(this, find, [this, turn = turn_, isFurther](const Found& found) {
        if (turn != turn_) return;
        places_ = found.others;
        if (!found.file.isEmpty()) takeFile(found.file, found.copy, isFurther);
    });
}

void SubtitleLoader::takeFile(const QString& file, const Utf8Subtitle& copy, bool isFurther) {
    const int turn = turn_;
    if (!isFurther) {
        file_ = file;
        unreadable_ = copy.path.isEmpty() ? file.section('/', -1) : QString();
    }
    if (copy.path.isEmpty()) {
        emit failed();
    } else {
        detected_[file] = copy.encoding;
        emit found(copy.path, isFurther);
    }
    if (turn == turn_ && places_ && !places_->isEmpty()) findNext();
}

QString SubtitleLoader::encoding() const {
    return item_.encoding.isEmpty() || item_.encoding == "0" ? automatic : item_.encoding;
}

QString SubtitleLoader::encodingText() const {
    if (encoding() != automatic) return TextEncodings::shownName(encoding());
    const QString detected = detected_.value(file_);
    return detected.isEmpty() ? localized(automatic)
                              : TextEncodings::shownName(detected) + " (" + localized("Auto") + ')';
}
