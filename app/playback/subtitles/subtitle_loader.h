#pragma once

#include <QHash>
#include <QObject>
#include <memory>
#include <optional>

#include "app/playback/subtitles/subtitle_files.h"

class cancel_token;

// Gives the item that plays the subtitle files that belong to it: finds them beside the film or fetches them from its
// server, turns them into UTF-8, and hands them on, the best one first. All that takes time happens in the background.
// Main thread only.
class SubtitleLoader : public QObject {
    Q_OBJECT
  public:
    struct Item {
        QString url;
        QStringList listed;  // subtitle files that its server's list showed
        QString fileKey;     // of its settings; empty for what isn't a file
        QString encoding;    // chosen for it earlier; empty when it never was
    };

    explicit SubtitleLoader(QObject* parent = nullptr);
    ~SubtitleLoader() override;

    void load(const Item& item);                    // it has begun to play
    void forget();                                  // another item comes; what is on its way is dropped
    void use(const QString& name);                  // the user reads this one; the encoding is its own from now on
    void readSubtitlesIn(const QString& encoding);  // the user wants this encoding, now and for this file

    QString encoding() const;      // as it is stored: "Auto Detect" or one of the list
    QString encodingText() const;  // as people read it, with what was detected
    // The name of the item's subtitle file while nothing can be read in it; another encoding may help.
    const QString& unreadable() const { return unreadable_; }

  signals:
    void found(const QString& path, bool isFurther);  // of a copy in UTF-8; further ones aren't meant to be shown yet
    void failed();                                    // see unreadable()

  private:
    using Places = QList<QStringList>;  // for each file those where it may be

    static Places placesFor(const Item& item);
    void findNext();
    void takeFile(const QString& file, const Utf8Subtitle& copy, bool isFurther);
    void nextTurn();

    Item item_;
    std::optional<Places> places_;      // that are still to be looked at; unknown at first
    QString file_;                      // that the encoding is chosen for
    QHash<QString, QString> detected_;  // the encoding of each file that could be read
    QString unreadable_;
    int turn_ = 0;                          // what belongs to an earlier one comes too late
    std::shared_ptr<cancel_token> cancel_;  // of this turn
};
