#pragma once

#include "app/library/file_cell.h"
#include "app/network/downloads/download_record.h"

// A row of the downloads screen: the name, and how far the file has come or where it lies.
class DownloadCell : public FileCell {
  public:
    DownloadCell();
    // The reason why a download fails or waits is told in full: what its further lines need, with so much room.
    static int moreHeightFor(const DownloadRecord& record, int room);

    void showRecord(const DownloadRecord& record, bool isLocked = false);  // so that it isn't named

  protected:
    void layoutContent(const QRect& content) override;

  private:
    ProgressBar* progress_;
};
