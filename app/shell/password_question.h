// For a server that has refused the password which is kept for it.
#pragma once

#include <QString>
#include <functional>

#include "platform/foundation/credentials.h"

class Alert;
class QObject;

// Shows the question. What is typed takes the place of what is kept, then its asker goes on.
Alert* askForRefusedPassword(const Credentials::Account& account, const QString& title, QObject* asker,
                             const std::function<void()>& goOn);
