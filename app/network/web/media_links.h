#pragma once

#include <QString>

// Whether an address leads to a film, music or subtitles rather than to a page. It goes by the very end of the address,
// except at the file hosts whose domains the settings "BrowserFileHost…" name.
bool leadsToMedia(const QString& address);
