#include "app/network/downloads/transports.h"

#include "app/network/downloads/http_download.h"
#include "app/network/dropbox/dropbox_folder.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/network/smb/smb_folder.h"
#include "platform/net/transfer_error.h"

Transports allTransports() {
    return {
        {"SMB", fetchFromSmb},
        {"FTP", fetchFromFtp},
        {"HTTP", fetchFromHttp},
        {"Dropbox", fetchFromDropbox},
    };
}

bool isLoginRefusal(const QString& failure) {
    return failure == describe(TransferError::loginRefused, {}) || failure == smbLoginRefusal();
}

bool isServerBusy(const QString& failure) {
    return failure == describe(TransferError::busy, {});
}

bool isServerAway(const QString& failure) {
    using enum TransferError;
    const QString noServer = describe(noSuchHost, "%1");  // as it seems without a network
    if (failure.startsWith(noServer.section("%1", 0, 0)) && failure.endsWith(noServer.section("%1", 1))) return true;
    constexpr TransferError absences[] = {unreachable, silent, lost, serverFault, busy};
    return failure == smbLacksNetwork() ||
           std::ranges::any_of(absences, [&](TransferError error) { return failure == describe(error, {}); });
}
