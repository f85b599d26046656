#include "app/network/web/download_switch.h"

#include <QRegularExpression>

#include "app/data/settings_store.h"
#include "platform/foundation/background.h"
#include "platform/net/http_client.h"
#include "platform/net/local_network.h"

namespace {

bool isLocalNetwork(const QString& address) {
    static const QRegularExpression local(R"(^(?:https?://)?0*(?:10|172|192)(?!\d))");
    return local.match(address).hasMatch();
}

}  // namespace

DownloadSwitch::DownloadSwitch() {
    isAddressAvailable("BrowserLocalCheckPage", networkDownloadLocalAvailable_);
    isAddressAvailable("BrowserInternalCheckPage", networkDownloadInternalAvailable_);
}

DownloadSwitch::~DownloadSwitch() {
    asking_.request_stop();
}

bool DownloadSwitch::offers(const QString& address) const {
    return networkDownloadLocalAvailable_ && (networkDownloadInternalAvailable_ || isLocalNetwork(address));
}

void DownloadSwitch::isAddressAvailable(const char* pageSetting, bool& flag) {
    const QString page = SettingsStore::text(pageSetting), host = SettingsStore::text("BrowserReachabilityHost");
    flag = page.isEmpty();
    if (flag) return;
    const auto isGone = [page, host, stop = asking_.get_token()] {
        const LongWork waitsForServer;
        if (!host.isEmpty() && !LocalNetwork::isReachable(host)) return false;
        return HttpClient::ask({QUrl(page), "HEAD"}, stop).head.status != 200;
    };
    runInBackground(this, isGone, [&flag](bool gone) { flag = gone; });
}
