#pragma once

#include <memory>

#include "app/network/fixed_sources.h"
#include "app/network/servers/server_record.h"
#include "app/shell/pane_view_controller.h"
#include "platform/ui/tables/table_view.h"

class DiscoveredHosts;

// Every place that films come from: the device, saved servers, and hosts found on the local network. Choosing one opens
// it in the next pane.
class SourcesViewController : public PaneViewController, private TableSource {
    Q_OBJECT
  public:
    explicit SourcesViewController(QObject* parent = nullptr);
    ~SourcesViewController() override;

    TableView* table() const { return table_; }
    void openFirst();
    void setEditing(bool editing) override;

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    enum Section { local, remote, discovered };

    void discover();  // if the user wants that
    const FixedSource* fixedAt(RowIndex row) const;
    std::optional<int> savedAt(RowIndex row) const;
    const ServerRecord& serverAt(RowIndex row) const;
    void showPane(ViewController* pane, const QString& title);
    void openSaved(const ServerRecord& server);
    void openDiscovered(const ServerRecord& host);
    void connectDiscovered(const ServerRecord& host);
    void modify(RowIndex row);
    void serverSettingsChanged();
    void hostsChanged();

    int sectionCount() override { return 3; }
    int rowCount(int section) override;
    QString headerText(int section) override;
    QWidget* headerView(int section) override;
    QString footerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString rowKey(RowIndex row) override { return row.section == discovered ? serverAt(row).host : QString(); }
    void rowTapped(RowIndex row) override;
    EditStyle editStyle(RowIndex row) override { return savedAt(row) ? EditStyle::Delete : EditStyle::None; }
    void deleteRow(RowIndex row) override;

    const QList<FixedSource> localSources_ = localSources(), remoteSources_ = remoteSources();
    const std::shared_ptr<DiscoveredHosts> discovery_;
    QList<ServerRecord> savedServers_, discoveredServers_;
    int choice_ = 0;  // counts taps: a password that comes late mustn't open a server that is no longer wanted
    TableView* table_ = nullptr;
};
