#pragma once

#include <QString>

// "ftp://me:word@host/film" becomes "ftp://me@host/film"; all else stays letter for letter, and so does any text that
// is no address. Every address goes through this before it is stored, shown or logged. Any thread.
QString withoutPassword(const QString& url);

// As people read it. What isn't UTF-8 is in some old alphabet: its letters stay different ones, though not always
// right.
QString unescaped(const QString& address);
