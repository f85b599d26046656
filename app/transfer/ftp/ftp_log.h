#pragma once

#include <QLoggingCategory>

// What the FTP server does, step by step. It is silent unless QT_LOGGING_RULES has "vesmira.ftp.debug=true".
Q_DECLARE_LOGGING_CATEGORY(ftpLog)
