#pragma once

#include <QObject>
#include <memory>

class PlaySession;
class Preview;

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
    std::weak_ptr<const Preview> converted_;  // for which that was asked last
};
