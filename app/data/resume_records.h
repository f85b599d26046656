// Where files were left, and what was played lately. Any thread.
#pragma once

#include <QString>
#include <optional>

struct ResumeRecord {
    qint64 position = 0, end = 0;  // whole seconds; an end of 0 isn't known
    float subDelay = 0;            // the engine's, when the item was left
    float shownSubtitleDelay = 0;  // the one that the user sees
    QString sound, subtitles;      // the tracks that the user has chosen, in words of the player's
    int balance = 0;               // of the sound: -1 left, 1 right. It is kept by itself
    qint64 file = 0;               // its DiskNames::identityOf() then; 0 where that isn't known, or it was half a film
    qint64 size = 0;               // of the file then, in bytes
};

namespace ResumeRecords {

// Seconds. Shorter music keeps no place, and begins at its beginning.
constexpr int longestSong = 15 * 60;

std::optional<ResumeRecord> find(const QString& url);
// For lists, which never wait for the disk: what is known since the store was last read. read() answers whether that
// has changed, and isn't for the main thread.
std::optional<ResumeRecord> known(const QString& url);
bool read();
void save(const QString& url, const ResumeRecord& record);
void remove(const QString& url);
// The same at once for whoever asks here, while the store is written in the background.
void keep(const QString& url, const ResumeRecord& record);
void forget(const QString& url);
void keepBalance(const QString& url, int balance);
bool clear();  // false when they are still there

}  // namespace ResumeRecords

// Puts an item that has started into the recently played list. Items that don't belong there (addresses that may never
// come again, files in locked folders) are left out, and a password in an address goes to the credential store.
void addToRecentPlayedList(const QString& title, const QString& url);
void removeFromRecentPlayedList(const QString& path);  // of a file that is gone

// An address with a user but no password gets the one that was kept for it; anything else comes back as it is.
QString withStoredPassword(const QString& url);
// Of such an address: see Passwords. It isn't sure when it may have been about this file alone.
void noteRefusedPassword(const QString& url, bool isSure);
