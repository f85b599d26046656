#pragma once

#include <QObject>
#include <functional>

#include "app/network/servers/server_record.h"

// The saved servers, and the logins remembered for discovered hosts. Each change is written at once; passwords go to
// the credential store, also those found in the files of older versions. Main thread.
namespace ServerLists {

QList<ServerRecord> saved();  // in the order of their rows
// Replaces the record at `index`, or appends it, and posts "ServerSettingsChangedKey". Its password stays as it is if
// it has none.
void save(const ServerRecord& record, std::optional<int> index = {});
void remove(int index);
// Nobody is told: the server's screens stay open.
void changeLogin(const ServerRecord& record, const QString& user, const QString& password);

std::optional<ServerRecord> remembered(const QString& hostname);
void remember(const ServerRecord& record);  // in place of the one with its host name
void forget(const QString& hostname);

// Looks the record's password up in the background. `take` gets the record with it, if there is one, unless `owner` has
// gone meanwhile.
void withPassword(const ServerRecord& record, QObject* owner, std::function<void(const ServerRecord&)> take);
// Whether the user should be asked for it, since it was refused.
bool isRefused(const ServerRecord& record);
// Keeps the password that a record has, without a change to the lists.
void keepPassword(const ServerRecord& record);

}  // namespace ServerLists
