#pragma once

#include <QString>

// How much of a file has come, such as "1.5KB/2.384M". Its length is left out while it isn't known (0 or less).
QString progressText(qint64 size, qint64 length, const QString& separator);
