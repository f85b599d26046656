#pragma once

#include <QObject>

class PlaySession;

// While a session plays the preview of a film, this has the whole film converted, and moves the session over to it
// when it is there. It belongs to the session.
class PreviewFollower : public QObject {
    Q_OBJECT
  public:
    explicit PreviewFollower(PlaySession& session);

  private:
    void itemLoaded();
    void continueFromPreview(const QString& wholeFile);

    PlaySession& session_;
    QString converted_;  // the preview for which that was asked last
};
