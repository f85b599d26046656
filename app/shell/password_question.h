// For servers that have refused the password which is kept for them, or for which none is kept: without a keyring, they
// all go with the last run.
#pragma once

#include <QString>
#include <functional>

#include "platform/foundation/credentials.h"

class Alert;
class QObject;

// Shows the question. What is typed takes the place of what is kept, then its asker goes on.
Alert* askForRefusedPassword(const Credentials::Account& account, const QString& title, QObject* asker,
                             const std::function<void()>& goOn);

// Opens what lies at this address: at once if the address names nobody or has his password, else when the keyring has
// found that, or the user has typed it. A web server has to refuse it first: links may name somebody without any
// password. What is still waiting gives way to the next.
void openWithPassword(const QString& address, const QString& title, const std::function<void()>& open);
