#pragma once

#include <QStringList>

// The files and folders that were cut in one list, to be pasted in another. Main thread.
namespace Clipboard {

// Only what can really be a row of a list: the store lies where other devices may write.
QStringList files();
bool set(const QStringList& paths);
void clear();

}  // namespace Clipboard
