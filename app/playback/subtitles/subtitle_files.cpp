/*
 * Lists the subtitle files in a film's folder and rewrites a single one as UTF-8 in a folder of
 * copies. subtitleAsUtf8 hands the bytes to read, which settles the encoding, and the text to
 * keep, which stores it. Between calls nothing stays in memory; what they share is that folder on
 * disk.
 */
#include "app/playback/subtitles/subtitle_files.h"

#include <QDir>
#include <QFileInfo>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/replace_file.h"
#include "platform/foundation/text_encoding.h"
#include "platform/text/charset.h"

namespace {

// 104,857,600 bytes. The size is checked before the whole file is read into memory.
constexpr qint64 largestFile = 100 << 20;

// Many files hold more letters than the encoding that they are said to be in. A larger one reads them all.
constexpr struct {
    // A number on the right must be one that TextEncodings knows, as charsetOf uses the result of
    // the lookup unchecked.
    uint32_t encoding, larger;
} largerEncodings[] = {
    {0x3, 0x422},  {0x940, 0x422},  // Korean (Mac), (EUC): (Windows-949)
    {0x19, 0x632}, {0x930, 0x632},  // Chinese Simplified (Mac), (EUC): (GB18030)
    {0x1, 0x420},  {0xa01, 0x420},  // Japanese (Mac), (Shift-JIS): (Windows-932)
};

// Only the decoding is widened: 0x940 is decoded with the charset of 0x422, while read still
// reports the name that was chosen.
const char* charsetOf(const TextEncoding& encoding) {
    for (const auto& [smaller, larger] : largerEncodings)
        if (encoding.number == smaller) return TextEncodings::numbered(larger)->charset;
    return encoding.charset;
}

// Empty for "Auto Detect" and the like.
const TextEncoding* chosen(const QString& name) {
    if (name.isEmpty() || name == "0" || name == "Auto Detect") return nullptr;
    const TextEncoding* encoding = TextEncodings::named(name);
    // A name that isn't in the list means UTF-8, so null stands for automatic alone.
    return encoding ? encoding : &TextEncodings::utf8();
}

struct Text {
    QString text, encoding;
};

Text read(const QByteArray& bytes, const QString& encoding, const QString& preferred) {
    if (const TextEncoding* wanted = chosen(encoding))
        return {TextEncodings::decodeLeniently(bytes, charsetOf(*wanted)), wanted->name};
    const std::string_view text(bytes.constData(), size_t(bytes.size()));
    // The preferred encoding has to decode the bytes strictly, and is passed over where the text
    // states a charset. Otherwise the guess below decides.
    if (const TextEncoding* usual = statedCharset(text).empty() ? chosen(preferred) : nullptr)
        if (const auto valid = TextEncodings::decode(bytes, charsetOf(*usual))) return {*valid, usual->name};
    const QByteArray guessed = QByteArray::fromStdString(guessCharset(text).charset);
    const TextEncoding* known = TextEncodings::ofCharset(guessed);
    return {TextEncodings::decodeLeniently(bytes, guessed), QString(known ? known->name : guessed.constData())};
}

// The engine may still be reading the last copy: it is replaced in one go.
QString keep(const QString& name, const QByteArray& utf8, OtherCopies others) {
    QDir folder(LibraryFiles::libraryFolder() + "/.TempSubtitle");
    // The file of the same name is left to replaceFile, which overwrites it.
    for (const QString& old : folder.entryList(QDir::Files | QDir::Hidden))
        if (others == OtherCopies::go && old != name) folder.remove(old);
    const QString path = folder.filePath(name);
    return replaceFile(path, utf8) ? path : QString();
}

}  // namespace

QList<FilmSubtitle> subtitlesBeside(const QString& filmPath) {
    const QString folder = filmPath.section('/', 0, -2);
    QStringList films, subtitles;
    const auto isWanted = [](const QString& name) {
        return FileKinds::isFilmName(name) || FileKinds::isSubtitleName(name);
    };
    // Films are collected too, because subtitlesOf leaves out what belongs to a film with a longer
    // name.
    for (const QString& name : DiskNames::filesIn(folder, isWanted)) {
        if (FileKinds::isFilmName(name)) films << folder + '/' + name;
        if (FileKinds::isSubtitleName(name)) subtitles << folder + '/' + name;
    }
    return subtitlesOf(filmPath, films, subtitles);
}

bool isVobSub(const QString& path) {
    if (!path.endsWith(".sub", Qt::CaseInsensitive)) return false;
    const QFileInfo file(path);
    const QString base = file.path() + '/' + file.completeBaseName();
    for (const char* index : {".idx", ".IDX"})
        if (DiskNames::exists(base + index).untilKnown(false)) return true;
    // Without an index the first four bytes decide. Their number is given because a plain literal
    // would end at the first zero.
    const auto content = DiskNames::open(path);
    return content->isOpen() && content->read(4) == QByteArray("\0\0\1\xBA", 4);
}

Utf8Subtitle subtitleAsUtf8(const QString& path, const QString& encoding, const QString& preferred,
                            OtherCopies others) {
    const auto file = DiskNames::open(path);
    if (!file->isOpen() || file->size() > largestFile) return {};
    const Text text = read(file->readAll(), encoding, preferred);
    if (text.text.isEmpty()) return {};
    // When the copy can't be stored, the path is empty although the encoding is set.
    return {keep(QFileInfo(path).fileName(), text.text.toUtf8(), others), text.encoding};
}
