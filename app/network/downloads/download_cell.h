#pragma once

#include "app/library/file_cell.h"
#include "app/network/downloads/download_record.h"

// A row of the downloads screen: the name, and how far the file has come or where it lies.
class DownloadCell : public FileCell {
  public:
    DownloadCell();
    // The reason why a download fails or waits is told in full: what its further lines need, with so much room.
    static int moreHeightFor(const DownloadRecord& record, int room);

    // So much of it is there. One that is locked isn't named.
    void showRecord(const DownloadRecord& record, qint64 size = 0, bool isLocked = false);

  protected:
    void layoutContent(const QRect& content) override;

  private:
    ProgressBar* progress_;
};
