#pragma once

#include <QString>
#include <optional>

// Passwords of servers, kept in the desktop's secret service. Where none runs (or it refuses), they are kept in memory
// until Vesmira ends; they are never written to a file of ours.
//
// Any thread; a call may take as long as the desktop asks its user to unlock the keyring.
namespace Credentials {

struct Account {
    QString scheme;  // "smb", "ftp", "http", ...
    QString host;    // with ":port" where that matters
    QString user;

    bool operator==(const Account&) const = default;
};

std::optional<QString> password(const Account& account);
void setPassword(const Account& account, const QString& password);
constexpr char notKept[] = "PasswordNotKept";  // the notice when it will be forgotten
void remove(const Account& account);

// Whether passwords will still be there at the next start.
bool areKept();

}  // namespace Credentials
