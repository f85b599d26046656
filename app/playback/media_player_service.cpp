#include "app/playback/media_player_service.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDir>
#include <QFile>
#include <QUrl>

#include "app/playback/play_session.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/paths.h"

namespace {

constexpr char busName[] = "org.mpris.MediaPlayer2.vesmira", objectPath[] = "/org/mpris/MediaPlayer2";
constexpr double microsecond = 1e-6;
constexpr QSize largestArtwork(512, 512);

QDBusObjectPath trackOf(const PlaySession& session) {
    return QDBusObjectPath(QString("/org/vesmira/track/%1").arg(session.playlistIndex()));
}

// Pictures of songs, perhaps from a locked folder, that one of us was showing when it was killed.
void removeLeftovers() {
    QDir folder(Paths::caches());
    for (const QString& left : folder.entryList({"now-playing-*"})) folder.remove(left);
}

}  // namespace

MediaPlayerService::MediaPlayerService(PlaySession& session) : session_(session) {
    new MediaPlayerRoot(this);
    auto* controls = new MediaPlayerControls(this);
    QDBusConnection bus = QDBusConnection::sessionBus();
    registered_ = bus.isConnected() && bus.registerObject(objectPath, this);
    // Another Vesmira may have the name; the standard asks for one of our own then.
    name_ = busName;
    if (registered_ && !bus.registerService(name_))
        bus.registerService(name_ += QString(".instance%1").arg(QCoreApplication::applicationPid()));
    else
        removeLeftovers();
    connect(&session, &PlaySession::playbackChanged, this, &MediaPlayerService::announce);
    connect(&session, &PlaySession::itemChanged, this, [this] {
        session_.musicInfo().title.isEmpty() ? dropArtwork() : takeArtwork();  // known before the song has begun
    });
    connect(&session, &PlaySession::musicInfoChanged, this, &MediaPlayerService::takeArtwork);
    // Widgets count on by themselves: from the item before, or from the beginning of one that has just got its name.
    const auto tellPlace = [controls] { emit controls->Seeked(controls->position()); };
    for (const auto signal : {&PlaySession::loaded, &PlaySession::musicInfoChanged})
        connect(&session, signal, controls, tellPlace);
    connect(&session, &PlaySession::seeked, controls, tellPlace);
}

MediaPlayerService::~MediaPlayerService() {
    dropArtwork();
    if (!registered_) return;
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.unregisterObject(objectPath);
    bus.unregisterService(name_);
}

void MediaPlayerService::takeArtwork() {
    dropArtwork();
    if (const QImage& artwork = session_.musicInfo().artwork; registered_ && !artwork.isNull()) {
        // Widgets don't read an address again that they know.
        const QString path = Paths::caches() + QString("/now-playing-%1.jpg").arg(qHash(session_.url()), 0, 16);
        const QSize size = artwork.size().boundedTo(largestArtwork);
        if (artwork.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation).save(path)) artworkPath_ = path;
    }
    announce();
}

void MediaPlayerService::dropArtwork() {
    if (!artworkPath_.isEmpty()) QFile::remove(std::exchange(artworkPath_, {}));
}

QVariantMap MediaPlayerService::metadata() const {
    const MusicInfo& info = session_.musicInfo();
    QVariantMap data{{"mpris:trackid", QVariant::fromValue(trackOf(session_))},
                     {"xesam:title", info.title.isEmpty() ? session_.title() : info.title}};
    if (session_.length() > 0) data["mpris:length"] = qlonglong(session_.length() / microsecond);
    if (!info.artist.isEmpty()) data["xesam:artist"] = QStringList{info.artist};
    if (!info.album.isEmpty()) data["xesam:album"] = info.album;
    if (!artworkPath_.isEmpty()) data["mpris:artUrl"] = QUrl::fromLocalFile(artworkPath_).toString();
    return data;
}

void MediaPlayerService::stop() {
    isStopped_ = true;
    session_.setPaused(true);
    announce();
}

// Between two songs nothing stops.
QString MediaPlayerService::status() const {
    if (session_.isClosed() || (isStopped_ && session_.isPaused())) return "Stopped";
    return session_.isPaused() ? "Paused" : "Playing";
}

void MediaPlayerService::announce() {
    if (!session_.isPaused()) isStopped_ = false;
    if (!registered_) return;
    const auto* player = findChild<MediaPlayerControls*>();
    QVariantMap changed{{"PlaybackStatus", player->playbackStatus()},
                        {"Rate", player->rate()},
                        {"Volume", player->volume()},
                        {"CanGoNext", player->canStep()},
                        {"CanGoPrevious", player->canStep()},
                        {"CanSeek", player->canSeek()}};
    if (!session_.awaitsMusicInfo() && session_.isNamed())
        changed["Metadata"] = player->metadata();  // or a file's name came before its title
    QDBusMessage signal =
        QDBusMessage::createSignal(objectPath, "org.freedesktop.DBus.Properties", "PropertiesChanged");
    signal << "org.mpris.MediaPlayer2.Player" << changed << QStringList();
    QDBusConnection::sessionBus().send(signal);
}

void MediaPlayerRoot::Raise() {
    emit service_->raiseRequested();
}

void MediaPlayerRoot::Quit() {
    QCoreApplication::quit();
}

QString MediaPlayerControls::playbackStatus() const {
    return service_->status();
}

double MediaPlayerControls::rate() const {
    return service_->session().adjustments().speed;
}

void MediaPlayerControls::setRate(double rate) {
    if (rate > 0) service_->session().setSpeed(rate);
}

double MediaPlayerControls::volume() const {
    return soundVolume();
}

void MediaPlayerControls::setVolume(double volume) {
    service_->session().setVolume(volume);
}

qlonglong MediaPlayerControls::position() const {
    return qlonglong(service_->session().position() / microsecond);
}

double MediaPlayerControls::minimumRate() const {
    return service_->session().capabilities().speed ? PlaySession::slowest : 1;
}

double MediaPlayerControls::maximumRate() const {
    return service_->session().capabilities().speed ? PlaySession::fastest : 1;
}

bool MediaPlayerControls::canStep() const {
    return service_->session().playlist().size() > 1;
}

bool MediaPlayerControls::canSeek() const {
    return service_->session().isLoaded() && service_->session().length() > 0;
}

void MediaPlayerControls::Next() {
    if (canStep()) service_->session().playNext();
}

void MediaPlayerControls::Previous() {
    if (canStep()) service_->session().playPrev();
}

void MediaPlayerControls::Pause() {
    service_->session().setPaused(true);
}

void MediaPlayerControls::Play() {
    service_->session().setPaused(false);
}

void MediaPlayerControls::PlayPause() {
    service_->session().togglePause();
}

void MediaPlayerControls::Stop() {
    service_->stop();
}

void MediaPlayerControls::Seek(qlonglong microseconds) {
    if (canSeek()) service_->session().relativeSeek(microseconds * microsecond);
}

void MediaPlayerControls::SetPosition(const QDBusObjectPath& track, qlonglong microseconds) {
    const double seconds = microseconds * microsecond;
    if (canSeek() && track == trackOf(service_->session()) && seconds >= 0 && seconds <= service_->session().length())
        service_->session().absoluteSeek(seconds);
}

void MediaPlayerControls::OpenUri(const QString& uri) {
    emit service_->openRequested(uri);
}
