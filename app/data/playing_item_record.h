#pragma once

#include <QString>
#include <QVariant>
#include <mutex>

// The record of the item that plays in ".Playing.plist": where it stopped, its delays, its balance. That store is a
// list of records, each with the item's LibraryFiles::recordKey() under "FilePath". Any thread.
class PlayingItemRecord {
  public:
    static PlayingItemRecord& current();

    void setUrl(const QString& url);
    bool isLocalFile() const;  // also an item of the device's media library
    bool isFromDeviceLibrary() const;

    // An invalid value means that nothing is stored; storing one removes the key. Remote items get no record.
    QVariant storedValue(const QString& key) const;
    bool storeValue(const QVariant& value, const QString& key);

  private:
    QString url() const;

    mutable std::mutex mutex_;
    QString url_;
};
