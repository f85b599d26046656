/*
 * Declares the screen that lists uploads below the servers' addresses. As its own table source it
 * answers from uploads_, a snapshot that showUploads() replaces as a whole, so the disk isn't
 * touched while rows are drawn.
 */
#pragma once

#include <QTimer>

#include "app/transfer/upload_cell.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

class TransferServersViewController;

// The menu's "WiFi Transfer": the servers' addresses, and below them what is arriving.
class TransferViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    TransferViewController();
    ~TransferViewController() override;

    TableView* table() const { return table_; }

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewDidLayout() override;
    void viewWillAppear() override;
    void viewDidDisappear() override;

  private:
    using Sections = std::array<QList<UploadProgress>, 2>;  // the completed ones are the second

    void showTransfers();
    void showUploads(const Sections& uploads);
    void fitAddresses();
    void useAnotherPort();
    void closeTransfer();

    int sectionCount() override { return int(uploads_.size()); }
    int rowCount(int section) override { return int(uploads_[section].size()); }
    int rowHeight(RowIndex) override { return UploadCell::height; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    bool canTap(RowIndex) override { return false; }

    QPointer<TableView> table_;
    // Null until viewDidLoad(), like header_, so fitAddresses() and closeTransfer() need a loaded
    // view.
    TransferServersViewController* servers_ = nullptr;
    View* header_ = nullptr;
    // Whoever changes this has to reload the table at once, since its row counts are read from
    // here.
    Sections uploads_;
    QTimer timer_;
    // True from showTransfers() until showUploads() has the result.
    bool isRefreshing_ = false;
};
