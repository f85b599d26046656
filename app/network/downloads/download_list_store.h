#pragma once

#include <QHash>
#include <QSet>
#include <functional>

#include "app/network/downloads/download_record.h"
#include "platform/foundation/credentials.h"

// The download list. It is kept in memory and each change is written through, so that a full disk can't keep a row from
// stopping. Each change posts "NewDownloadFile". Main thread.
class DownloadListStore {
  public:
    // Reads the file. What was under way is stopped, and passwords of older versions move to the credential store.
    DownloadListStore();
    // The same again while there are no rows: the library's disk may have come.
    void look();

    const QList<DownloadRecord>& rows() const { return rows_; }  // oldest first
    const DownloadRecord* find(const QString& filePath) const;   // good until the next change
    QString freeKey(const QString& wanted) const;                // that no row has: the wanted one, or a numbered one

    void append(const DownloadRecord& record);
    void change(const QString& filePath, const std::function<void(DownloadRecord&)>& edit);
    void removeIf(const std::function<bool(const DownloadRecord&)>& which);

    void save();  // once more, where a full disk has refused a change
    // What changes meanwhile is stored at its end.
    void saveOnce(const std::function<void()>& changes);

    // Whose password a row needs; playlists and downloads from one server share it.
    static Credentials::Account accountOf(const DownloadRecord& record);

  private:
    void index();

    QList<DownloadRecord> rows_;
    QHash<QString, qsizetype> places_;  // among them, by their `filePath`, which no two share
    bool isSavedLater_ = false, hasChanged_ = false;
    QSet<QString> paths_;  // of rows that we have read or written; the disk may come later, with more of them
};
