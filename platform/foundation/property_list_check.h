#pragma once

#include <QByteArrayView>

// Asked first, since the library that parses XML and binary property lists ends the process at some. This one nests no
// deeper than any real one does, and has no key with a zero in it. It may be damaged all the same.
bool canBeParsed(QByteArrayView bytes);
