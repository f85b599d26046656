#pragma once

#include <QVariantMap>
#include <optional>

// A server that the Sources pane can open: a saved one, a discovered one, or the login remembered for that.
struct ServerRecord {
    QString type;   // "FTP", "SAMBA", "WDWIFI" or "DROPBOX"
    QString title;  // may be empty
    QString host;   // of Dropbox: the account
    QString port;
    QString username;  // empty: anonymous
    // Lives in the credential store: absent until ServerLists::withPassword() has found it.
    std::optional<QString> password;
    QString hostname;      // under which it was discovered
    QString discoveredBy;  // how: "0" by Bonjour, "1" by NetBIOS

    bool operator==(const ServerRecord&) const = default;
};
