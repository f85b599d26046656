#pragma once

#include <QHash>
#include <QObject>
#include <functional>
#include <memory>
#include <optional>

#include "app/playback/subtitles/subtitle_files.h"
#include "app/playback/track_choice.h"
#include "engine/base/web_origin.h"

class cancel_token;

// Gives the item that plays the subtitle files that belong to it: finds them beside the film or fetches them from its
// server, turns them into UTF-8, and hands them on. Texts that hold no subtitles are left out. All that takes time
// happens in the background. One for each opening; main thread only, unless a line says otherwise.
class SubtitleLoader : public QObject {
    Q_OBJECT
  public:
    using PresentPath = std::function<QString(const QString& path)>;
    struct Item {
        QString url;
        QList<FilmSubtitle> files;  // beside it, as far as that is known
        QString fileKey;            // of its settings; empty for what isn't a file
        // Chosen for each subtitle file; under no name what is kept for the film, until its file is found.
        QHash<QString, QString> encodings;
        TrackChoice choice;
        web_origin origin;

        void follow(const PresentPath& now, const QString& key);  // as below
    };
    // What is known before the item opens, so that it begins with the right subtitles.
    struct Beginning {
        Item item;
        QString file;               // the one to read; empty when there is none, or a server has it
        Utf8Subtitle copy;          // without a path when nothing can be read in it
        QString coming;             // the name of the one to read that a server has
        QList<QStringList> others;  // for each further file those where it may be

        void follow(const PresentPath& now, const QString& fileKey);  // as below
    };
    static Beginning beginningOf(const Item& item);  // waits for the disk, never for a server; any thread

    explicit SubtitleLoader(QObject* parent = nullptr);
    ~SubtitleLoader() override;

    void load(const Beginning& beginning);                        // all others
    void follow(const PresentPath& now, const QString& fileKey);  // files have got other names or places
    void use(const QString& name);                                // this one is read now
    void keepEncodingFor(const TrackChoice& choice) const;        // with which the film is opened the next time
    void readSubtitlesIn(const QString& encoding);                // the user wants this encoding, now and for this file

    QString encoding() const;                   // as it is stored: "Auto Detect" or one of the list
    QString encodingText() const;               // as people read it, with what was detected
    const Item& item() const { return item_; }  // for another way that goes on with it
    // The name of the item's only subtitle file while nothing can be read in it; another encoding may help.
    const QString& unreadable() const { return unreadable_; }

  signals:
    void found(const QString& path, bool isWanted);  // of a copy in UTF-8; wanted: the user has just asked for it
    void failed();                                   // nothing can be read; see unreadable()

  private:
    void keepEncoding(const QString& file) const;
    void findNext();
    void take(const QString& file, const Utf8Subtitle& copy);
    void nextTurn();

    Item item_;
    QList<QStringList> places_;          // that are still to be looked at
    QString file_;                       // that the encoding is chosen for
    QHash<QString, Utf8Subtitle> read_;  // the copy of each file that could be read
    QString unreadable_;
    int turn_ = 0;                          // what belongs to an earlier one comes too late
    std::shared_ptr<cancel_token> cancel_;  // of this turn
};
