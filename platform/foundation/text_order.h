#pragma once

#include <QString>

class QCollator;

// The order that people expect of names: letters in the order of their language whatever their case, and numbers by
// their value, so that "Part 2" comes before "part 10". Any thread.
int compareNames(const QString& a, const QString& b);
inline bool nameComesBefore(const QString& a, const QString& b) {
    return compareNames(a, b) < 0;
}

// The same to people: whatever the case, and however accents are stored, since some systems keep them apart from their
// letters.
bool isSameName(const QString& a, const QString& b);
// Each word of the text, also without its accents. Points, underscores, hyphens and slashes are as good as spaces. The
// number of a part isn't looked for in ".mp4".
bool nameContains(const QString& name, const QString& text);

// The same order for many names at once: compare their sort keys. This thread only.
const QCollator& nameCollator();
