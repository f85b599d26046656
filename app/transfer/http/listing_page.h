#pragma once

#include <QString>

// The transfer page for a folder of the library, which a browser knows as `uri` (decoded). `notice` tells of what has
// just failed. Its frame is resources/transfer/page.html.
QString folderPage(const QString& folder, const QString& uri, const QString& notice = {});
