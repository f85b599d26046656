/*
 * Lets the desktop see and control the playback screen over the session bus, by the MPRIS
 * standard. The service registers itself with two children: one raises or quits the program, the
 * other turns calls from the bus into calls on the screen and reads its state back. Whenever the
 * screen reports a change or setInfo() brings new details, announce() sends the current values
 * out. Without a registration nothing is sent.
 */
#include "app/player/media_player_service.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QUrl>

#include "app/player/play_view_controller.h"
#include "engine/control/engine.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/paths.h"

namespace {

constexpr char busName[] = "org.mpris.MediaPlayer2.vesmira", objectPath[] = "/org/mpris/MediaPlayer2";
// The bus counts in whole microseconds, the player in seconds: 2.5 seconds divided by this go out
// as 2,500,000, and what comes in is multiplied by it.
constexpr double microsecond = 1e-6;

// The place in the playlist names the track, so index 3 gives /org/vesmira/track/3. SetPosition()
// compares against the same path.
QDBusObjectPath trackOf(const PlayViewController& screen) {
    return QDBusObjectPath(QString("/org/vesmira/track/%1").arg(screen.playlistIndex()));
}

}  // namespace

MediaPlayerService::MediaPlayerService(PlayViewController* screen) : QObject(screen), screen_(screen) {
    // Both are children of this object and have to exist before registerObject(), which by default
    // exports the adaptors of the object it is given.
    new MediaPlayerRoot(this);
    new MediaPlayerControls(this);
    QDBusConnection bus = QDBusConnection::sessionBus();
    registered_ = bus.isConnected() && bus.registerObject(objectPath, this);
    // Another Vesmira may have the name; the standard asks for one of our own then.
    if (registered_ && !bus.registerService(busName))
        bus.registerService(QString("%1.instance%2").arg(busName).arg(QCoreApplication::applicationPid()));
    connect(screen, &PlayViewController::playbackChanged, this, &MediaPlayerService::announce);
}

MediaPlayerService::~MediaPlayerService() {
    // If the registration failed, the path may belong to another object, which must keep it.
    if (!registered_) return;
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.unregisterObject(objectPath);
    bus.unregisterService(busName);
}

void MediaPlayerService::setInfo(const KVMusicMetaInfo& info) {
    info_ = info;
    // Cleared first: an item without a picture, or with one that can't be saved, would otherwise
    // show that of the item before.
    artworkUrl_.clear();
    if (!info.artwork.isNull()) {
        const QString path = Paths::caches() + "/now-playing.png";
        if (info.artwork.save(path)) artworkUrl_ = QUrl::fromLocalFile(path).toString();
    }
    announce();
}

QVariantMap MediaPlayerService::metadata() const {
    QVariantMap data{{"mpris:trackid", QVariant::fromValue(trackOf(*screen_))},
                     {"xesam:title", info_.title.isEmpty() ? screen_->title() : info_.title}};
    // A length that isn't known yet is left out rather than sent as zero, and so are an empty
    // artist, album and picture below.
    if (CorePlayerFileLength > 0) data["mpris:length"] = qlonglong(CorePlayerFileLength / microsecond);
    if (!info_.artist.isEmpty()) data["xesam:artist"] = QStringList{info_.artist};
    if (!info_.album.isEmpty()) data["xesam:album"] = info_.album;
    if (!artworkUrl_.isEmpty()) data["mpris:artUrl"] = artworkUrl_;
    return data;
}

// Qt doesn't send PropertiesChanged for adaptors by itself, so the message is put together here.
// The position isn't in it, as it changes all the time; announceSeek() tells of jumps.
void MediaPlayerService::announce() {
    if (!registered_) return;
    const auto* player = findChild<MediaPlayerControls*>();
    const QVariantMap changed{{"PlaybackStatus", player->playbackStatus()},
                              {"Metadata", player->metadata()},
                              {"Rate", player->rate()},
                              {"Volume", player->volume()},
                              {"CanGoNext", player->canStep()},
                              {"CanGoPrevious", player->canStep()},
                              {"CanSeek", player->canSeek()}};
    QDBusMessage signal =
        QDBusMessage::createSignal(objectPath, "org.freedesktop.DBus.Properties", "PropertiesChanged");
    // The empty list is for properties that are named without a value; here all values come along.
    signal << "org.mpris.MediaPlayer2.Player" << changed << QStringList();
    QDBusConnection::sessionBus().send(signal);
}

void MediaPlayerService::announceSeek(double seconds) {
    if (registered_) emit findChild<MediaPlayerControls*>()->Seeked(qlonglong(seconds / microsecond));
}

void MediaPlayerRoot::Raise() {
    service_->screen().comeBack();
}

void MediaPlayerRoot::Quit() {
    QCoreApplication::quit();
}

QString MediaPlayerControls::playbackStatus() const {
    const PlayViewController& screen = service_->screen();
    // Being loaded is asked first: an item that is still opening counts as stopped, even if it is
    // paused.
    return !screen.isLoaded() ? "Stopped" : screen.isPaused() ? "Paused" : "Playing";
}

double MediaPlayerControls::rate() const {
    return service_->screen().speed();
}

void MediaPlayerControls::setRate(double rate) {
    // Zero and negative rates are ignored, and the speed stays as it was.
    if (rate > 0) service_->screen().setSpeed(rate);
}

double MediaPlayerControls::volume() const {
    return soundVolume();
}

void MediaPlayerControls::setVolume(double volume) {
    service_->screen().setVolume(volume);
}

qlonglong MediaPlayerControls::position() const {
    return qlonglong(CorePlayerPlayingTime / microsecond);
}

bool MediaPlayerControls::canStep() const {
    return service_->screen().playlistArray().size() > 1;
}

bool MediaPlayerControls::canSeek() const {
    return service_->screen().isLoaded() && CorePlayerFileLength > 0;
}

void MediaPlayerControls::Next() {
    if (canStep()) service_->screen().playNext();
}

void MediaPlayerControls::Previous() {
    if (canStep()) service_->screen().playPrev();
}

void MediaPlayerControls::Pause() {
    // pauseStream() switches between the two states, so Pause and Play look at the state first.
    // Without that, a second Pause would start the film again.
    if (!service_->screen().isPaused()) service_->screen().pauseStream();
}

void MediaPlayerControls::Play() {
    if (service_->screen().isPaused()) service_->screen().pauseStream();
}

void MediaPlayerControls::PlayPause() {
    service_->screen().pauseStream();
}

void MediaPlayerControls::Stop() {
    service_->screen().closeScreen();
}

void MediaPlayerControls::Seek(qlonglong microseconds) {
    // The offset has a sign: -5,000,000 goes back five seconds.
    if (canSeek()) service_->screen().relativeSeek(microseconds * microsecond);
}

void MediaPlayerControls::SetPosition(const QDBusObjectPath& track, qlonglong microseconds) {
    const double seconds = microseconds * microsecond;
    // A call that names another track comes too late, after the item has changed, and is dropped.
    // So is a place outside the item: with a length of 60 seconds, 61,000,000 does nothing rather
    // than going to the end.
    if (canSeek() && track == trackOf(service_->screen()) && seconds >= 0 && seconds <= CorePlayerFileLength)
        service_->screen().absoluteSeek(seconds);
}

void MediaPlayerControls::OpenUri(const QString& uri) {
    PlayViewController::play({.playlist = {uri}});
}
