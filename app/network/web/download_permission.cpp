#include "app/network/web/download_permission.h"

#include <QLoggingCategory>
#include <QRegularExpression>

#include "app/data/settings_store.h"
#include "platform/foundation/background.h"
#include "platform/net/http_client.h"
#include "platform/net/local_network.h"

namespace {

Q_LOGGING_CATEGORY(webLog, "vesmira.web", QtWarningMsg)

bool isLocalNetwork(const QString& address) {
    static const QRegularExpression local(R"(^(?:https?://)?0*(?:10|172|192)(?!\d))");
    return local.match(address).hasMatch();
}

}  // namespace

DownloadPermission::DownloadPermission() {
    askCheckPage("BrowserLocalCheckPage", "local Address pass.", networkDownloadLocalAvailable_);
    askCheckPage("BrowserInternalCheckPage", "interal Address pass.", networkDownloadInternalAvailable_);
}

DownloadPermission::~DownloadPermission() {
    asking_.request_stop();
}

bool DownloadPermission::offers(const QString& address) const {
    return networkDownloadLocalAvailable_ && (networkDownloadInternalAvailable_ || isLocalNetwork(address));
}

void DownloadPermission::askCheckPage(const char* pageSetting, const char* passed, bool& flag) {
    const QString page = SettingsStore::text(pageSetting), host = SettingsStore::text("BrowserReachabilityHost");
    flag = page.isEmpty();
    if (flag) return;
    qCDebug(webLog, "isAddress Avaliable lastElem:%s.", qPrintable(page.section(u'.', 0, -2).section(u'-', -1)));
    const auto isGone = [page, host, stop = asking_.get_token()] {
        if (!host.isEmpty() && !LocalNetwork::isReachable(host)) return false;
        return HttpClient::ask({QUrl(page), "HEAD"}, stop).head.status != 200;
    };
    runInBackground(this, isGone, [&flag, passed](bool gone) {
        flag = gone;
        if (gone) qCDebug(webLog, "%s", passed);
    });
}
