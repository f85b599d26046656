#pragma once

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>
#include <span>

// The text encodings that people can choose, and conversion from and to them.
struct TextEncoding {
    uint32_t number;      // as stored files and other programs know it
    const char* name;     // as the settings store it, such as "Cyrillic (Windows-1251)"
    const char* charset;  // as converters know it, such as "windows-1251"
};

namespace TextEncodings {

std::span<const TextEncoding> all();  // in the order in which they are offered
const TextEncoding& utf8();

// None when there is no such encoding. Names must match exactly; charset names match in any case and common spelling.
const TextEncoding* named(const QString& name);
const TextEncoding* numbered(uint32_t number);
const TextEncoding* ofCharset(const QByteArray& charset);

// An encoding's name with its script in the user's language. Any other text is localized whole.
QString shownName(const QString& name);

// None when the bytes or characters aren't valid in the charset. A charset unknown to this system counts as UTF-8.
// Byte order marks are removed.
std::optional<QString> decode(const QByteArray& bytes, const QByteArray& charset);
std::optional<QByteArray> encode(const QString& text, const QByteArray& charset);

// Never fails: what isn't valid is skipped.
QString decodeLeniently(const QByteArray& bytes, const QByteArray& charset);

// None when the file can't be read, is larger than `limit`, or isn't valid in the charset.
std::optional<QString> readFile(const QString& path, const QByteArray& charset, qint64 limit = 64 << 20);

}  // namespace TextEncodings
