#pragma once

#include <QString>

// The subtitle file that lies beside a film and has its name, whatever the case; empty when there is none.
QString getSubFromMoviePath(const QString& moviePath);
