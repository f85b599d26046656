#pragma once

#include <QLoggingCategory>

// The steps of casting. It is silent unless QT_LOGGING_RULES has "vesmira.cast.debug=true".
Q_DECLARE_LOGGING_CATEGORY(castLog)
