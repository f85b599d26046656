#pragma once

#include "app/transfer/upload_record.h"
#include "platform/ui/tables/table_cell.h"

struct UploadProgress {
    UploadRecord record;
    std::optional<qint64> size;  // none when there is no such file
};

// A row of the transfer list: the name, a bar, and how much of the file is there.
class UploadCell : public TableCell {
    Q_OBJECT
  public:
    static constexpr int height = 50;

    UploadCell();
    void setUpload(const UploadProgress& upload);

  protected:
    void layoutContent(const QRect& content) override;

  private:
    ProgressBar* bar_;
    Label* percent_;
};
