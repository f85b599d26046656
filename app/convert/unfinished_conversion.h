#pragma once

#include <QString>

// Deletes what a conversion left in this folder when the application was killed: it may be as large as the film, and
// nobody sees it. What is still being written stays. Any thread.
void removeUnfinishedConversion(const QString& folder);
