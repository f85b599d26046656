#pragma once

#include <QObject>
#include <memory>
#include <stop_token>

#include "app/data/smb_state.h"
#include "app/network/servers/server_record.h"

class ServiceBrowser;

// The SMB hosts of the local network: those that answered the last NetBIOS run, then those that Bonjour knows now.
// Until a run begins, those that were known last. Main thread.
class DiscoveredHosts : public QObject {
    Q_OBJECT
  public:
    // One for all who hold it, so that a run goes on when one pane takes another's place.
    static std::shared_ptr<DiscoveredHosts> shared();
    ~DiscoveredHosts() override;

    QList<ServerRecord> hosts() const;  // each address once
    bool isLoading() const { return loading_.has_value(); }
    void startSearch();  // starts a run with an empty list, unless one is under way

  signals:
    void changed();

  private:
    DiscoveredHosts();
    void startBonjour();

    QList<ServerRecord> netBiosHosts_;
    std::unique_ptr<ServiceBrowser> bonjour_;
    std::optional<SmbState::Activity::Scope> loading_;
    std::stop_source stop_;
};
