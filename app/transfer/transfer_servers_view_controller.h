#pragma once

#include "app/transfer/transfer_servers.h"
#include "platform/foundation/keep_awake.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// Runs the transfer servers from when its view loads until it is deleted, keeps the device awake meanwhile, and shows
// where a computer reaches them. Stands alone, or at the top of TransferViewController.
class TransferServersViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    TransferServersViewController();
    ~TransferServersViewController() override;

    void start(quint16 httpPort);
    void stop();
    void useAnotherPort();  // anew, on a port that the system chooses

    TableView* serversTableView() const { return serversTableView_; }
    int contentHeight() const;  // at its present width

  signals:
    void contentChanged();

  protected:
    View* loadView() override;
    void viewDidLoad() override;

  private:
    enum Section { http, bonjour, ftp, sections };

    void offerNewPassword();
    void showAddresses();
    QString addressText(int section) const;
    int sectionCount() override { return sections; }
    int rowCount(int) override { return 1; }
    int rowHeight(RowIndex row) override;
    QString headerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    bool canTap(RowIndex) override { return false; }

    TransferServers servers_;
    std::optional<TransferServers::Endpoints> endpoints_;  // none while they start
    std::optional<QString> ip_;                            // none until it has been looked for; empty without a network
    std::optional<KeepAwake> awake_;
    QPointer<TableView> serversTableView_;
    Label* describeInfo_ = nullptr;
};
