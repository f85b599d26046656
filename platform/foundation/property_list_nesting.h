#pragma once

#include <QByteArrayView>

// Whether an XML or binary property list nests no deeper than any real one does. The library that parses them calls
// itself once for each level, so this is asked first. It doesn't tell whether the bytes are sound otherwise.
bool hasSaneNesting(QByteArrayView bytes);
