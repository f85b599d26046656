/*
 * Holds a two-row form whose working copy of a server record is filled by signing in and typing,
 * and reaches the saved servers, with the token of a new account, only on saving.
 */
#pragma once

#include "app/network/servers/server_record.h"
#include "platform/net/dropbox_client.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// Links a Dropbox account and adds it to the saved servers, or gives one of these another title.
class DropboxSettingsViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    static ViewController* forSaved(const QString& type, std::optional<int> index);
    ~DropboxSettingsViewController() override;

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    // These are the table's section numbers: their order is that on the screen, and sectionCount()
    // must match them.
    enum Section { signIn, hostTitle };

    DropboxSettingsViewController(const ServerRecord& record, std::optional<int> editIndex);
    void redeem(const QByteArray& secret, const QString& code);
    void linked(const DropboxClient::Link& link);
    void saveServer();

    int sectionCount() override { return 2; }
    int rowCount(int section) override { return 1; }
    QString headerText(int section) override;
    QString footerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    bool canTap(RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const DropboxClient::Application application_;
    ServerRecord serverConfig_;
    // Without a value the record is a new one, and saving adds it.
    const std::optional<int> editIndex_;
    QString refreshToken_;  // of a new account, until it is saved
    // tokensAreKept_ counts as true until the background query has answered.
    bool isLinking_ = false, tokensAreKept_ = true;
    std::stop_source requests_;
    TableView* table_ = nullptr;
    Button* saveButton_ = nullptr;
};
