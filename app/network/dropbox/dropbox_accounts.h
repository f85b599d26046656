#pragma once

#include "platform/net/dropbox_client.h"

// The linked Dropbox accounts, by user id. Their tokens live in the credential store. Any thread.
namespace DropboxAccounts {

DropboxClient::Application application();  // from the settings; without a key nothing can be linked

void keep(const QString& uid, const QString& refreshToken);
void unlink(const QString& uid);
DropboxClient clientOf(const QString& uid, std::stop_token stop);  // not on the main thread

}  // namespace DropboxAccounts
