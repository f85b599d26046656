#pragma once

#include <QDateTime>
#include <QList>

struct FtpListingEntry {
    QByteArray name;  // in the server's own encoding
    bool isFolder = false;
    qint64 size = -1;  // when unknown
    QDateTime date;    // invalid when unknown; servers don't tell their time zone, so it is taken for ours
};

// Reads what a server answers to LIST, in the manner of Unix or of Windows, as it comes.
class FtpListing {
  public:
    explicit FtpListing(QDate today = QDate::currentDate()) : today_(today) {}

    // The entries whose lines these bytes complete. "." and "..", and names that no request could carry, are left out.
    QList<FtpListingEntry> read(QByteArrayView bytes);
    QList<FtpListingEntry> finish() { return read("\n"); }

    bool isEndless() const;   // a line is longer than any can be
    bool makesSense() const;  // there were lines that could be read, or no others

  private:
    std::optional<FtpListingEntry> unixEntry(const QString& line) const;

    const QDate today_;  // recent dates come without their year
    QByteArray rest_;
    bool hasKnownLines_ = false, hasUnknownLines_ = false;
};
