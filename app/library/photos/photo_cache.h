#pragma once

#include <QHash>
#include <QObject>
#include <optional>
#include <stop_token>

#include "platform/failures/failure.h"
#include "platform/media/pictures/picture_file.h"
#include "platform/net/patience.h"
#include "platform/ui/delayed_calls.h"

class NetworkChanges;

// The few pictures around the one on screen, by address: "documents://" and the path below the library, or where a
// server has them. They are fetched and decoded on another thread, one at a time, which bounds the memory; thumbnails
// of those on the disk stand in meanwhile. Main thread.
class PhotoCache : public QObject {
    Q_OBJECT
  public:
    static constexpr int capacity = 5;  // the oldest that is no longer wanted makes room

    PhotoCache();
    ~PhotoCache() override;

    static QString addressOf(const QString& path);
    static QString pathOf(const QString& address);

    // What is needed from now on, the most urgent first, to fill this many pixels. With `closeUp`, the first one is
    // also kept with finer detail, for zooming into it.
    void want(const QStringList& addresses, QSize room, bool closeUp = false);
    // The best that there is so far. Nothing while it is on its way; a null image if it can't be read.
    std::optional<QImage> image(const QString& address) const;
    // Why there is none, as its server says it. It is asked again by itself where that may pass.
    Failure failure(const QString& address) const;
    std::optional<PictureFile> file(const QString& address) const;  // nothing until a server has sent it

  signals:
    void loaded();

  private:
    struct Picture {
        QString address;
        QSize room;
        QImage image;
        PictureFile file;
        Failure failure;
    };

    const Picture* find(const QString& address) const;
    void loadNext();
    void loadThumbnails();
    void load(const QString& address, QSize room, void (PhotoCache::*take)(const Picture&));
    void keep(const Picture& picture);
    void keepCloseUp(const Picture& picture);
    void askAgainLater();
    void askAgain();

    QList<Picture> pictures_;  // the oldest first
    Picture closeUp_;
    QHash<QString, QImage> thumbnails_;  // of those wanted; null while on their way, and where there is none
    QStringList wanted_;
    QString wantedCloseUp_;
    QSize room_;
    QString loadingAddress_;    // empty when there is nothing to do
    std::stop_source loading_;  // ends its wait for a server

    Patience patience_;  // with servers that have sent nothing
    DelayedCalls delayed_;
    std::unique_ptr<NetworkChanges> networkChanges_;  // once one was away
};
