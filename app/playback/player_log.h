#pragma once

#include <QLoggingCategory>

#include "platform/foundation/address.h"

// What is opened, and how. Silent unless QT_LOGGING_RULES asks for "vesmira.player.debug=true".
Q_DECLARE_LOGGING_CATEGORY(playerLog)

// Without the password, and without the query, which may hold a token.
inline QByteArray loggedAddress(const QString& url) {
    return withoutPassword(url).section('?', 0, 0).toUtf8();
}
