#pragma once

#include <QString>
#include <string>
#include <vector>

// What a playlist names.
struct ListedItem {
    QString title;  // empty when the list doesn't tell
    QString url;
    std::vector<std::string> otherPlaces;  // of the same thing, as the engine wants them
    std::string cookies;                   // whose site sees the web browser's, as for the list itself
};
