#pragma once

#include <QObject>
#include <QStringList>
#include <memory>

class cancel_token;

// Gives the item that plays the subtitle file that belongs to it: finds it beside the film or fetches it from its
// server, turns it into UTF-8, and hands it on. All that takes time happens in the background. Main thread
// only.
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
    void readSubtitlesIn(const QString& encoding);  // the user wants this encoding, now and for this file

    QString encoding() const;      // as it is stored: "Auto Detect" or one of the list
    QString encodingText() const;  // as people read it, with what was detected
    // The name of the item's subtitle file while nothing can be read in it; another encoding may help.
    const QString& unreadable() const { return unreadable_; }

  signals:
    void found(const QString& path);  // of a copy in UTF-8
    void failed();                    // see unreadable()

  private:
    void start();
    void nextTurn();

    Item item_;
    QString file_;  // in its own encoding
    QString detected_, unreadable_;
    int turn_ = 0;                          // what belongs to an earlier one comes too late
    std::shared_ptr<cancel_token> cancel_;  // of this turn
};
