#pragma once

#include <QLoggingCategory>

// What is opened, and how. Silent unless QT_LOGGING_RULES asks for "vesmira.player.debug=true".
Q_DECLARE_LOGGING_CATEGORY(playerLog)
