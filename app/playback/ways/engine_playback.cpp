/*
 * Turns the calls of a way to play into commands for the engine, and the engine's reports into
 * signals. Opening makes this object the engine's listener, finds the address in the background
 * and then queues the load command. The wanted adjustments wait until the engine says that the
 * file is loaded. Each opening takes a fresh serial number, by which late results for a replaced
 * item are recognized and dropped.
 */
#include "app/playback/ways/engine_playback.h"

#include <QFile>
#include <QTimer>
#include <QUrl>

#include "app/data/resume_records.h"
#include "app/playback/engine_commands.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "engine/control/engine.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"

namespace {

// A port joins the host only where the URL names one, as port() is -1 otherwise: "host" stays
// "host", and with 8080 it becomes "host:8080".
EngineBridge::Login loginOf(const QUrl& url) {
    const QString port = url.port() == -1 ? QString() : ':' + QString::number(url.port());
    return {url.scheme(), url.host() + port, url.userName(QUrl::FullyDecoded), url.password(QUrl::FullyDecoded)};
}

// The current sound goes in as a single audio track with id 0, already selected, so that the
// choice of subtitles can depend on it.
PlayerTracks tracksOf(const std::vector<listed_track>& subtitles, int preferred, const std::string& sound) {
    PlayerTracks tracks;
    tracks.addAudioTrack(0, QString::fromStdString(sound));
    tracks.select(TrackKind::audio, 0);
    for (const auto& [id, name] : subtitles) {
        const auto add = id < PlayerTracks::firstFile ? &PlayerTracks::addSubTrack : &PlayerTracks::addTextSubTrack;
        (tracks.*add)(id, QString::fromStdString(name));
    }
    tracks.select(TrackKind::subtitles, preferred);
    return tracks;
}

}  // namespace

// Gives the engine up if this object still holds it; otherwise the bridge would keep a listener
// that is gone.
EnginePlayback::~EnginePlayback() {
    EnginePlayback::stop();
}

void EnginePlayback::open(const PlayItem& item, double position, const Adjustments& adjustments) {
    // Takes the engine from whichever object had it. That one isn't told, but its hasEngine() is
    // false from here on.
    if (!hasEngine()) EngineBridge::setListener(this);
    item_ = item;
    // Has to follow the copy of the item, which would overwrite the new serial and start.
    item_.configuration.load.serial = next_load_serial();
    item_.configuration.load.start = position;
    tracks_ = {};
    playing_ = false;
    wanted_ = adjustments;
    // The keyring may ask its user first, and a disk may have to wake up.
    const auto find = [url = item_.url, isLocal = item_.local] {
        // This runs on another thread and so works on copies, not on item_, which the next open()
        // may replace meanwhile.
        return isLocal ? DiskNames::pathOnDisk(Paths::fromUrl(url)) : withStoredPassword(url).toUtf8();
    };
    runInBackground(this, find, [this, serial = loadSerial()](const QByteArray& address) {
        // By now another item may have been opened here, which changes the serial, or the engine
        // may have been given up or taken.
        if (serial == loadSerial() && hasEngine()) load(address);
    });
}

void EnginePlayback::load(const QByteArray& found) {
    const QString address = QString::fromUtf8(found);
    // A local file sets an empty login, so that the one of an earlier stream doesn't stay behind.
    EngineBridge::setLogin(item_.local ? EngineBridge::Login() : loginOf(QUrl(address)));
    // Only the last letters count, in either case: "a.M3U" is loaded as a list, "a.m3u8" as a
    // file.
    const bool isList = address.endsWith("asx", Qt::CaseInsensitive) || address.endsWith("m3u", Qt::CaseInsensitive);
    // A path keeps the bytes it was found with. A trip through QString could change a name on the
    // disk that isn't valid UTF-8.
    const QByteArray sent = isList || item_.local ? found : engineAddress(address, item_.configuration).toUtf8();
    std::optional<mp_cmd_t> command = mp_input_make_cmd(isList ? "loadlist" : "loadfile", {sent.toStdString()});
    load_record_t load = item_.configuration.load;
    // The engine calls this while it loads, perhaps on another thread, so it carries its own copy
    // of the item.
    load.choose_sound = [item = item_](const std::vector<listed_track>& sounds, int preferred) {
        PlayerTracks tracks;
        for (const auto& [id, name] : sounds) tracks.addAudioTrack(id, QString::fromStdString(name));
        tracks.select(TrackKind::audio, preferred);
        return item.firstSound(tracks);
    };
    load.choose_subtitles = [item = item_](const auto& subtitles, int preferred, const std::string& sound) {
        return item.firstSubtitles(tracksOf(subtitles, preferred, sound));
    };
    command->load = std::make_shared<const load_record_t>(std::move(load));
    if (mp_input_queue_cmd(std::move(*command))) return;
    // The queue didn't take the command. The failure is told from the event loop, after this call
    // has returned, and only if the item is still the current one by then.
    QTimer::singleShot(0, this, [this, serial = loadSerial()] {
        if (serial == loadSerial() && hasEngine()) emit failed(FailureCode::playerBusy);
    });
}

void EnginePlayback::stop() {
    playing_ = false;
    // Another object may be playing by now, and its file must go on. Then only our own flag
    // changes.
    if (!hasEngine()) return;
    stop_playing();
    EngineBridge::setListener(nullptr);
    EngineBridge::setLogin({});
}

void EnginePlayback::adjust(const Adjustments& adjustments) {
    wanted_ = adjustments;
    if (playing_) applyAdjustments();  // else when the item starts
}

// What the user sees and the engine's delays have opposite signs.
void EnginePlayback::applyAdjustments() {
    // Delays are sent as steps: from 0.5 to 2 seconds the engine gets 0.5 - 2 = -1.5.
    if (wanted_.subtitleDelay != applied_.subtitleDelay)
        sendToEngine("sub_delay", {applied_.subtitleDelay - wanted_.subtitleDelay}, PAUSING_KEEP);
    if (wanted_.audioDelay != applied_.audioDelay)
        sendToEngine("audio_delay", {applied_.audioDelay - wanted_.audioDelay}, PAUSING_KEEP);
    if (wanted_.speed != applied_.speed) set_speed(wanted_.speed);
    // The command toggles, so it may go out only when the two states differ; a second one would
    // undo the first.
    if (wanted_.paused != applied_.paused) sendToEngine("pause");
    // The step starts from the engine's own balance, not from applied_: for 0.5 with the engine at
    // -0.25 it is 0.75.
    if (wanted_.balance != applied_.balance) sendToEngine("balance", {wanted_.balance - engine_balance}, PAUSING_KEEP);
    applied_ = wanted_;
}

void EnginePlayback::seekTo(double position) {
    // The 2 makes the number a place in the film; the 0 in seekBy() makes it a distance from here.
    // PAUSING_KEEP leaves a paused film paused.
    sendToEngine("seek", {float(position), 2}, PAUSING_KEEP);
}

void EnginePlayback::seekBy(double seconds) {
    sendToEngine("seek", {float(seconds), 0}, PAUSING_KEEP);
}

void EnginePlayback::selectTrack(TrackKind kind, int id) {
    // The list shows the choice at once. The engine's own report of the selection comes through
    // the ...TrackSelected() methods and sets it again.
    tracks_.select(kind, id);
    const char* command = kind == TrackKind::video   ? "switch_video"
                          : kind == TrackKind::audio ? "switch_audio"
                                                     : "sub_select";
    sendToEngine(command, {id}, PAUSING_KEEP);
}

bool EnginePlayback::addSubtitleFile(const QString& path, bool selected) {
    const std::string file = QFile::encodeName(path).toStdString();  // a copy of our own
    return sendToEngine("sub_load", {file, selected ? 0 : 1}, PAUSING_KEEP);
}

double EnginePlayback::position() const {
    // There is one such value for the one engine, so it is about this item only while this object
    // is the listener.
    return engine_position;
}

double EnginePlayback::length() const {
    return engine_length;
}

bool EnginePlayback::isAudioOnly() const {
    return engine_has_only_sound;
}

void EnginePlayback::setPictureSize(QSize pixels) {
    EngineBridge::setScreenSize(pixels);
}

void EnginePlayback::answerRepairQuestion(bool repair) {
    EngineBridge::answerRepairQuestion(repair);
}

// What the engine tells

void EnginePlayback::engineLoaded() {
    playing_ = true;
    // Counting starts again from the defaults for the new file. The subtitle delay is the
    // exception: it is sent in full, even when it is 0, and so counts as applied already.
    applied_ = {.subtitleDelay = wanted_.subtitleDelay};
    sendToEngine("sub_delay", {-wanted_.subtitleDelay}, PAUSING_KEEP);
    // One of the two is sent for each file, so that the filter of an earlier item doesn't stay on.
    sendToEngine(item_.configuration.boostsSound ? "af_add" : "af_del", {"volnorm"});
    applyAdjustments();
    // Comes last, so that a listener who calls adjust() at once finds applied_ up to date.
    emit loaded();
}

void EnginePlayback::engineEnded() {
    // From here adjust() only remembers what is wanted, until the next file is loaded.
    playing_ = false;
    emit ended();
}

void EnginePlayback::engineFailed(const Failure& failure) {
    playing_ = false;
    emit failed(failure);
}

void EnginePlayback::engineAddedSubtitles() {
    emit tracksChanged();
}

void EnginePlayback::addVideoTrack(int id, const QString& name) {
    tracks_.addVideoTrack(id, name);
    emit tracksChanged();
}

void EnginePlayback::addAudioTrack(int id, const QString& name) {
    tracks_.addAudioTrack(id, name);
    emit tracksChanged();
}

void EnginePlayback::addSubTrack(int id, const QString& name) {
    tracks_.addSubTrack(id, name);
    emit tracksChanged();
}

void EnginePlayback::addTextSubTrack(int id, const QString& path) {
    tracks_.addTextSubTrack(id, path);
    emit tracksChanged();
}

void EnginePlayback::videoTrackSelected(int id) {
    // Follows the engine's own report, so the list is also right when the engine has chosen by
    // itself.
    tracks_.select(TrackKind::video, id);
    emit tracksChanged();
}

void EnginePlayback::audioTrackSelected(int id) {
    tracks_.select(TrackKind::audio, id);
    emit tracksChanged();
}

void EnginePlayback::subtitleTrackSelected(int id) {
    tracks_.select(TrackKind::subtitles, id);
    emit tracksChanged();
}

void EnginePlayback::showPicture(std::shared_ptr<const shown_picture> picture) {
    emit pictureReady(std::move(picture));
}

void EnginePlayback::showSubtitles(const std::vector<ass_event_t>& events) {
    emit subtitleChanged(subtitleText(events));
}

void EnginePlayback::showCacheStatus(double percent) {
    emit filling(percent);
}

void EnginePlayback::engineMoved() {
    if (engine_seeks == 0) emit positionMoved();  // else that was before a seek, and it tells again behind it
}

void EnginePlayback::askForRepair() {
    emit repairQuestion();
}
