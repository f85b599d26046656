#include "app/playback/subtitles/subtitle_loader.h"

#include "app/data/file_settings_record.h"
#include "app/data/settings_store.h"
#include "app/playback/subtitles/remote_subtitle.h"
#include "app/playback/subtitles/subtitle_files.h"
#include "engine/base/cancel_token.h"
#include "engine/subtitles/subtitles.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/text_encoding.h"

namespace {

constexpr char automatic[] = "Auto Detect";

bool isSubtitle(const Utf8Subtitle& file) {
    return !file.path.isEmpty() && load_subtitle_file(file.path.toStdString(), 0, "UTF-8");
}

QString fileFor(const SubtitleLoader::Item& item, const std::shared_ptr<cancel_token>& cancel) {
    if (!Paths::isLocal(item.url)) return fetchSubtitle(remoteSubtitleAddresses(item.url, item.listed), cancel);
    const QString file = subtitleBeside(Paths::fromUrl(item.url));
    return isVobSub(file) ? QString() : file;  // the engine opens those by itself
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
    start();
}

void SubtitleLoader::forget() {
    nextTurn();
    item_ = {};
    file_.clear();
    detected_.clear();
    unreadable_.clear();
}

void SubtitleLoader::readSubtitlesIn(const QString& encoding) {
    nextTurn();
    item_.encoding = encoding;
    if (!item_.fileKey.isEmpty())
        FileSettingsRecord::change(
            item_.fileKey, [&](FileSettingsRecord& record) { record[FileSettingsRecord::encodingMethod] = encoding; });
    start();
}

void SubtitleLoader::start() {
    const QString preferred = SettingsStore::text("SRTEncodingMethod");
    struct Found {
        QString file;
        Utf8Subtitle subtitle;
    };
    const auto find = [item = item_, known = file_, preferred, cancel = cancel_]() -> Found {
        const QString file = known.isEmpty() ? fileFor(item, cancel) : known;
        if (file.isEmpty()) return {};
        if (isVobSub(file)) return {file, {.path = file}};
        Utf8Subtitle subtitle = subtitleAsUtf8(file, item.encoding, preferred);
        if (isSubtitle(subtitle)) return {file, subtitle};
        // With the wrong encoding a file may make no sense at all.
        subtitle = subtitleAsUtf8(file, automatic, preferred);
        if (isSubtitle(subtitle)) return {file, subtitle};
        // Some web servers answer any address that is guessed with a page.
        return Paths::isLocal(item.url) || !item.listed.isEmpty() ? Found{file, {}} : Found();
    };
    runInBackground(this, find, [this, turn = turn_](const Found& found) {
        if (turn != turn_ || found.file.isEmpty()) return;
        file_ = found.file;
        detected_ = found.subtitle.encoding;
        unreadable_.clear();
        if (found.subtitle.path.isEmpty()) {
            unreadable_ = file_.section('/', -1);
            return emit failed();
        }
        emit this->found(found.subtitle.path);
    });
}

QString SubtitleLoader::encoding() const {
    return item_.encoding.isEmpty() || item_.encoding == "0" ? automatic : item_.encoding;
}

QString SubtitleLoader::encodingText() const {
    if (encoding() != automatic) return TextEncodings::shownName(encoding());
    return detected_.isEmpty() ? localized(automatic)
                               : TextEncodings::shownName(detected_) + " (" + localized("Auto") + ')';
}
