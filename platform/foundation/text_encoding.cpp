/*
 * Lists the text encodings that can be chosen and converts between them and QString. Converter
 * wraps iconv, which is tried first; Qt's own converters stand in for charsets it doesn't know,
 * and UTF-8 for those neither knows. Strict conversion fails at the first bad character, lenient
 * decoding leaves it out. Lookups go through one constant table and return pointers into it, or
 * null.
 */
#include "platform/foundation/text_encoding.h"

#include <iconv.h>

#include <QFile>
#include <QStringConverter>
#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/foundation/localization.h"
#include "platform/text/charset.h"

namespace {

// Number, name and charset for the converters. UTF-8 must stay first, as utf8() returns that
// entry. Where a charset appears twice, ofCharset() finds the upper one: GB2312 gives 0x930, and
// 0x19 is reached only by number or name.
constexpr TextEncoding encodings[] = {
    {0x8000100, "Unicode (UTF-8)", "UTF-8"},
    {0x100, "Unicode (UTF-16)", "UTF-16"},
    {0x10000100, "Unicode (UTF-16BE)", "UTF-16BE"},
    {0x14000100, "Unicode (UTF-16LE)", "UTF-16LE"},
    {0x18000100, "Unicode (UTF-32BE)", "UTF-32BE"},
    {0x1c000100, "Unicode (UTF-32LE)", "UTF-32LE"},
    {0x206, "Arabic (ISO 8859-6)", "ISO-8859-6"},
    {0x506, "Arabic (Windows-1256)", "windows-1256"},
    {0x4, "Arabic (Mac)", "x-mac-arabic"},
    {0x204, "Baltic (ISO 8859-4)", "ISO-8859-4"},
    {0x20d, "Baltic (ISO 8859-13)", "ISO-8859-13"},
    {0x507, "Baltic (Windows-1257)", "windows-1257"},
    {0x20e, "Celtic (ISO 8859-14)", "ISO-8859-14"},
    {0x27, "Celtic (Mac)", "x-mac-celtic"},
    {0x202, "Central Europe (ISO 8859-2)", "ISO-8859-2"},
    {0x210, "Central Europe (ISO 8859-16)", "ISO-8859-16"},
    {0x501, "Central Europe (Windows-1250)", "windows-1250"},
    {0x1d, "Central Europe (Mac)", "x-mac-ce"},
    {0x632, "Chinese Simplified (GB18030)", "GB18030"},
    {0x830, "Chinese Simplified (ISO 2022)", "ISO-2022-CN"},
    {0x930, "Chinese Simplified (EUC)", "GB2312"},
    {0x421, "Chinese Simplified (Windows-936)", "CP936"},
    {0x19, "Chinese Simplified (Mac)", "GB2312"},
    {0xa03, "Chinese Traditional (Big5)", "Big5"},
    {0xa06, "Chinese Traditional (Big5 HKSCS)", "Big5-HKSCS"},
    {0x931, "Chinese Traditional (EUC)", "EUC-TW"},
    {0x423, "Chinese Traditional (Windows-950)", "CP950"},
    {0x2, "Chinese Traditional (Mac)", "Big5"},
    {0x205, "Cyrillic (ISO 8859-5)", "ISO-8859-5"},
    {0x502, "Cyrillic (Windows-1251)", "windows-1251"},
    {0x7, "Cyrillic (Mac)", "x-mac-cyrillic"},
    {0xa02, "Cyrillic (KOI8-R)", "KOI8-R"},
    {0xa08, "Cyrillic (KOI8-U)", "KOI8-U"},
    {0x207, "Greek (ISO 8859-7)", "ISO-8859-7"},
    {0x503, "Greek (Windows-1253)", "windows-1253"},
    {0x6, "Greek (Mac)", "x-mac-greek"},
    {0x208, "Hebrew (ISO 8859-8)", "ISO-8859-8"},
    {0x505, "Hebrew (Windows-1255)", "windows-1255"},
    {0x5, "Hebrew (Mac)", "x-mac-hebrew"},
    {0xa01, "Japanese (Shift-JIS)", "Shift_JIS"},
    {0x820, "Japanese (ISO 2022)", "ISO-2022-JP"},
    {0x920, "Japanese (EUC)", "EUC-JP"},
    {0x420, "Japanese (Windows-932)", "CP932"},
    {0x1, "Japanese (Mac)", "Shift_JIS"},
    {0x840, "Korean (ISO 2022)", "ISO-2022-KR"},
    {0x940, "Korean (EUC)", "EUC-KR"},
    {0x422, "Korean (Windows-949)", "CP949"},
    {0x3, "Korean (Mac)", "EUC-KR"},
    {0x203, "South Europe (ISO 8859-3)", "ISO-8859-3"},
    {0x20b, "Thai (ISO 8859-11)", "ISO-8859-11"},
    {0x41d, "Thai (Windows-874/TIS-620)", "CP874"},
    {0x15, "Thai (Mac)", "CP874"},
    {0x209, "Turkish (ISO 8859-9)", "ISO-8859-9"},
    {0x504, "Turkish (Windows-1254)", "windows-1254"},
    {0x23, "Turkish (Mac)", "x-mac-turkish"},
    {0x508, "Vietnamese (Windows-1258)", "windows-1258"},
    {0x1e, "Vietnamese (Mac)", "x-mac-vietnamese"},
    {0x201, "Western Europe (ISO 8859-1)", "ISO-8859-1"},
    {0x20f, "Western Europe (ISO 8859-15)", "ISO-8859-15"},
    {0x500, "Western Europe (Windows-1252)", "windows-1252"},
    {0x0, "Western Europe (Mac)", "macintosh"},
};

// What detectors and files call charsets of the table above.
constexpr const char* otherNames[][2] = {
    {"ASCII", "UTF-8"},
    {"US-ASCII", "UTF-8"},
    {"EUC-CN", "GB2312"},
    {"GBK", "CP936"},
    {"UHC", "CP949"},
    {"TIS-620", "CP874"},
    {"windows-874", "CP874"},
    {"MAC-CYRILLIC", "x-mac-cyrillic"},
    {"SJIS", "Shift_JIS"},
    {"windows-31j", "CP932"},
    {"MAC-CENTRALEUROPE", "x-mac-ce"},
};

// Owns one iconv handle, hence no copies. Check valid() before convert().
class Converter {
  public:
    Converter(const char* to, const char* from) : handle_(iconv_open(to, from)), unit_(unitOf(from)) {}
    ~Converter() {
        if (valid()) iconv_close(handle_);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;
    bool valid() const { return handle_ != iconv_t(-1); }

    // None at the first invalid or cut character, unless those are skipped.
    std::optional<QByteArray> convert(const QByteArray& input, bool skipInvalid) {
        QByteArray output;
        // Twice the input, but between 256 bytes and 1 MiB: 1000 bytes get 2000. It needn't hold
        // everything, as a full piece is emptied and the loop goes on.
        std::vector<char> piece(size_t(std::clamp<qsizetype>(input.size() * 2, 256, 1 << 20)));
        // iconv's signature wants it without const, but it doesn't write to the input.
        char* from = const_cast<char*>(input.data());
        size_t left = size_t(input.size());
        for (bool flushing = false;;) {
            char* to = piece.data();
            size_t room = piece.size();
            // Once the input is used up, a call without any writes what closes the text, such as
            // the return to ASCII at the end of ISO-2022-JP.
            const size_t result = flushing ? iconv(handle_, nullptr, nullptr, &to, &room)  //
                                           : iconv(handle_, &from, &left, &to, &room);
            // Saved at once, since append() may allocate and change it.
            const int error = errno;
            // Also after an error: what came before the bad character has been converted.
            output.append(piece.data(), to - piece.data());
            if (result != size_t(-1)) {
                if (flushing) return output;
                // A round with E2BIG doesn't get here and simply repeats with an empty piece, in
                // either phase.
                flushing = true;
            } else if (error != E2BIG) {
                if (!skipInvalid) return std::nullopt;
                // The input ends within a character, or has less than a unit left. Nothing more
                // can be read, so only the closing remains.
                if (error == EINVAL || left < unit_) {
                    flushing = true;
                } else {
                    // A whole unit, to stay aligned: with units of two bytes, a step of one would
                    // pair all later bytes wrongly.
                    from += unit_;
                    left -= unit_;
                }
            }
        }
    }

  private:
    iconv_t handle_;
    const size_t unit_;
};

// None only if not lenient and some bytes don't fit the charset. An unknown charset isn't a
// failure: it is read as UTF-8.
std::optional<QString> decodeWith(const QByteArray& bytes, const QByteArray& charset, bool lenient) {
    if (Converter converter("UTF-8", charset.constData()); converter.valid()) {
        const std::optional<QByteArray> utf8 = converter.convert(bytes, lenient);
        if (!utf8) return std::nullopt;
        QString text = QString::fromUtf8(*utf8);
        if (text.startsWith(QChar(QChar::ByteOrderMark))) text.remove(0, 1);
        return text;
    }
    QStringDecoder decoder(charset.constData());
    // Ends after one step, as UTF-8 is known to the converters.
    if (!decoder.isValid()) return decodeWith(bytes, "UTF-8", lenient);
    QString text = decoder(bytes);
    // Qt doesn't stop at bad bytes but puts a replacement character there. Strictly that is a
    // failure; leniently they are dropped, as convert() does.
    if (!lenient && text.contains(QChar(QChar::ReplacementCharacter))) return std::nullopt;
    return text.remove(QChar(QChar::ReplacementCharacter));
}

}  // namespace

namespace TextEncodings {

std::span<const TextEncoding> all() {
    return encodings;
}

const TextEncoding& utf8() {
    return encodings[0];
}

// Takes the English name from the table, exactly as written, not what shownName() returns.
const TextEncoding* named(const QString& name) {
    for (const TextEncoding& encoding : encodings) {
        if (name == QLatin1StringView(encoding.name)) return &encoding;
    }
    return nullptr;
}

const TextEncoding* numbered(uint32_t number) {
    for (const TextEncoding& encoding : encodings) {
        if (encoding.number == number) return &encoding;
    }
    return nullptr;
}

// Ignores case and goes through the other names first: "gbk" becomes "CP936", which is entry
// 0x421. One pass is enough, as no replacement is itself listed as another name.
const TextEncoding* ofCharset(const QByteArray& charset) {
    const char* wanted = charset.constData();
    for (const auto& [other, ours] : otherNames) {
        if (qstricmp(wanted, other) == 0) wanted = ours;
    }
    for (const TextEncoding& encoding : encodings) {
        if (qstricmp(wanted, encoding.charset) == 0) return &encoding;
    }
    return nullptr;
}

std::optional<QString> decode(const QByteArray& bytes, const QByteArray& charset) {
    return decodeWith(bytes, charset, false);
}

QString decodeLeniently(const QByteArray& bytes, const QByteArray& charset) {
    // Lenient decoding has no failing path, so the empty string merely satisfies the type.
    return decodeWith(bytes, charset, true).value_or(QString());
}

// None if the charset lacks a character of the text. With a charset that nobody knows, the result
// is UTF-8.
std::optional<QByteArray> encode(const QString& text, const QByteArray& charset) {
    if (Converter converter(charset.constData(), "UTF-8"); converter.valid()) {
        return converter.convert(text.toUtf8(), false);
    }
    QStringEncoder encoder(charset.constData());
    if (!encoder.isValid()) return text.toUtf8();
    const QByteArray bytes = encoder(text);
    // Qt's encoder substitutes what it can't express, so the bytes are read back and compared to
    // notice a loss.
    if (decodeWith(bytes, charset, false) != text) return std::nullopt;
    return bytes;
}

// None if the file can't be read, is larger than `limit` bytes or isn't valid in this charset. One
// of exactly `limit` bytes is still read.
std::optional<QString> readFile(const QString& path, const QByteArray& charset, qint64 limit) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.size() > limit) return std::nullopt;
    // Bounded again, because the file may have grown since its size was asked.
    const QByteArray bytes = file.read(limit);
    if (file.error() != QFileDevice::NoError) return std::nullopt;
    return decode(bytes, charset);
}

QString shownName(const QString& name) {
    // Only the part before the bracket is translated: of "Greek (Mac)" that is "Greek", and "
    // (Mac)" is put back unchanged. A name without a bracket is translated whole.
    const QString script = name.section(" (", 0, 0);
    return localized(script) + name.mid(script.size());
}

}  // namespace TextEncodings
