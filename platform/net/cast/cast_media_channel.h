#pragma once

#include <QElapsedTimer>
#include <QJsonObject>
#include <QTimer>
#include <QUrl>

struct CastMedia {
    QUrl url;
    QString mimeType;
    double startTime = 0;
    bool autoPlay = true;
    QString title, subtitle;
    QUrl thumbnailURL;
};

// The remote control of a receiver's player. It follows only what was loaded through it last. Seconds throughout.
class CastMediaChannel : public QObject {
    Q_OBJECT
  public:
    enum class End { finished, failed, takenAway };  // takenAway: stopped or replaced by somebody else

    // `patience`: for how many milliseconds a load may stay unanswered.
    CastMediaChannel(int patience, QObject* parent);

    void load(const CastMedia& media);  // statusChanged() or ended() follows
    void stop();                        // also what still loads; no signal follows
    // Nothing before the first status.
    void setPaused(bool paused);
    void seek(double position);

    bool isPaused() const { return playerState_ == "PAUSED"; }
    double streamPosition() const;  // runs on between the receiver's reports
    double streamDuration() const { return streamDuration_; }
    const QString& title() const { return title_; }

    void receive(const QJsonObject& message);

  signals:
    void sends(const QJsonObject& message);
    void statusChanged();
    void ended(CastMediaChannel::End end);

  private:
    void request(const char* type, QJsonObject message = {});
    void takeStatus(const QJsonObject& status, bool isCurrent);
    void standAt(double position);
    void forget();
    void end(End end);

    int lastRequest_ = 0;
    int awaited_ = 0;    // until its answer, reports may be older than what the user did last
    int loading_ = 0;    // the request
    int abandoned_ = 0;  // a load that is to be stopped when it has a session
    std::optional<int> session_;
    QString playerState_, title_;
    double position_ = 0, streamDuration_ = 0;
    QElapsedTimer sincePosition_;
    QTimer loadLimit_, poll_;
};
