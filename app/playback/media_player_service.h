// The desktop's media keys, headset buttons and player widgets, through its standard interface (MPRIS) on the session
// bus.
#pragma once

#include <QDBusAbstractAdaptor>
#include <QDBusObjectPath>
#include <QStringList>
#include <QVariantMap>

class PlaySession;

// There while something is played. Without a session bus it does nothing.
class MediaPlayerService : public QObject {
    Q_OBJECT
  public:
    explicit MediaPlayerService(PlaySession& session);
    ~MediaPlayerService() override;

    PlaySession& session() const { return session_; }
    // Only a pause, in which the keys still find us: they start it again.
    void stop();
    QString status() const;
    QVariantMap metadata() const;

  signals:
    void raiseRequested();
    void openRequested(const QString& uri);

  private:
    void takeArtwork();
    void dropArtwork();
    void announce();  // something that widgets show has changed

    PlaySession& session_;
    QString name_;  // on the bus
    QString artworkPath_;
    bool registered_ = false, isStopped_ = false;
};

class MediaPlayerRoot : public QDBusAbstractAdaptor {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.mpris.MediaPlayer2")
    Q_PROPERTY(bool CanQuit READ yes)
    Q_PROPERTY(bool CanRaise READ yes)
    Q_PROPERTY(bool HasTrackList READ no)
    Q_PROPERTY(QString Identity READ identity)
    Q_PROPERTY(QString DesktopEntry READ desktopEntry)
    Q_PROPERTY(QStringList SupportedUriSchemes READ schemes)
    Q_PROPERTY(QStringList SupportedMimeTypes READ types)
  public:
    explicit MediaPlayerRoot(MediaPlayerService* service) : QDBusAbstractAdaptor(service), service_(service) {}

    bool yes() const { return true; }
    bool no() const { return false; }
    QString identity() const { return "Vesmira"; }
    QString desktopEntry() const { return "org.vesmira.Vesmira"; }
    QStringList schemes() const { return {"file", "http", "https", "ftp", "smb", "rtsp", "mms"}; }
    QStringList types() const { return {"video/*", "audio/*"}; }

  public slots:
    void Raise();
    void Quit();

  private:
    MediaPlayerService* service_;
};

class MediaPlayerControls : public QDBusAbstractAdaptor {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.mpris.MediaPlayer2.Player")
    Q_PROPERTY(QString PlaybackStatus READ playbackStatus)
    Q_PROPERTY(double Rate READ rate WRITE setRate)
    Q_PROPERTY(QVariantMap Metadata READ metadata)
    Q_PROPERTY(double Volume READ volume WRITE setVolume)
    Q_PROPERTY(qlonglong Position READ position)
    Q_PROPERTY(double MinimumRate READ minimumRate)
    Q_PROPERTY(double MaximumRate READ maximumRate)
    Q_PROPERTY(bool CanGoNext READ canStep)
    Q_PROPERTY(bool CanGoPrevious READ canStep)
    Q_PROPERTY(bool CanPlay READ yes)
    Q_PROPERTY(bool CanPause READ yes)
    Q_PROPERTY(bool CanSeek READ canSeek)
    Q_PROPERTY(bool CanControl READ yes)
  public:
    explicit MediaPlayerControls(MediaPlayerService* service) : QDBusAbstractAdaptor(service), service_(service) {}

    QString playbackStatus() const;
    double rate() const;
    void setRate(double rate);
    QVariantMap metadata() const { return service_->metadata(); }
    double volume() const;
    void setVolume(double volume);
    qlonglong position() const;
    double minimumRate() const;
    double maximumRate() const;
    bool canStep() const;
    bool canSeek() const;
    bool yes() const { return true; }

  public slots:
    void Next();
    void Previous();
    void Pause();
    void PlayPause();
    void Stop();
    void Play();
    void Seek(qlonglong microseconds);
    void SetPosition(const QDBusObjectPath& track, qlonglong microseconds);
    void OpenUri(const QString& uri);

  signals:
    void Seeked(qlonglong microseconds);

  private:
    MediaPlayerService* service_;
};
