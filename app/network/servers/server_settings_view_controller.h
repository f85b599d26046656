#pragma once

#include "app/network/servers/server_record.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// Edits an FTP or SMB server field by field. Nothing changes until "Save".
class ServerSettingsViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    // For the saved record at `index`, or a new one.
    static ViewController* forSaved(const QString& type, std::optional<int> index);
    // For the login that is remembered for a discovered host.
    static ViewController* forDiscovered(const ServerRecord& host);

    TableView* table() const { return table_; }

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    enum Field { host, port, username, password, title };

    ServerSettingsViewController(const ServerRecord& record, bool isEdit, std::optional<int> editIndex);
    bool isFromAutoScan() const { return !serverConfig_.hostname.isEmpty(); }
    bool isEditable(Field field) const;
    void updateSaveButton();
    void saveServer();

    int sectionCount() override { return 3; }
    int rowCount(int section) override { return section == 2 ? 1 : 2; }
    QString headerText(int section) override;
    QString footerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    bool canTap(RowIndex row) override { return false; }

    const ServerRecord serverConfig_;
    const bool isEdit_;
    const std::optional<int> editIndex_;
    QStringList values_;           // by field
    bool hasPassword_ = false;     // it has come from the credential store, or was typed
    bool isPasswordLost_ = false;  // the store has none for this user: whoever opens the server is asked for it
    bool passwordsAreKept_ = true;
    TableView* table_ = nullptr;
    Button* saveButton_ = nullptr;
};
