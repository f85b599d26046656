#include "app/playback/subtitles/subtitle_files.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/replace_file.h"
#include "platform/foundation/text_encoding.h"
#include "platform/foundation/text_order.h"
#include "platform/text/charset.h"

namespace {

constexpr qint64 largestFile = 100 << 20;

// Many files hold more letters than the encoding that they are said to be in. A larger one reads them all.
constexpr struct {
    uint32_t encoding, larger;
} largerEncodings[] = {
    {0x3, 0x422},  {0x940, 0x422},  // Korean (Mac), (EUC): (Windows-949)
    {0x19, 0x632}, {0x930, 0x632},  // Chinese Simplified (Mac), (EUC): (GB18030)
    {0x1, 0x420},  {0xa01, 0x420},  // Japanese (Mac), (Shift-JIS): (Windows-932)
};

// Texts named ".txt" may as well tell who made the film.
int rankOf(const QFileInfo& file) {
    const QString type = file.suffix().toLower();
    return isVobSub(file.filePath()) ? 2 : type == "txt";
}

const char* charsetOf(const TextEncoding& encoding) {
    for (const auto& [smaller, larger] : largerEncodings)
        if (encoding.number == smaller) return TextEncodings::numbered(larger)->charset;
    return encoding.charset;
}

// Empty for "Auto Detect" and the like.
const TextEncoding* chosen(const QString& name) {
    if (name.isEmpty() || name == "0" || name == "Auto Detect") return nullptr;
    const TextEncoding* encoding = TextEncodings::named(name);
    return encoding ? encoding : &TextEncodings::utf8();
}

struct Text {
    QString text, encoding;
};

Text read(const QByteArray& bytes, const QString& encoding, const QString& preferred) {
    if (const TextEncoding* wanted = chosen(encoding))
        return {TextEncodings::decodeLeniently(bytes, charsetOf(*wanted)), wanted->name};
    const std::string_view text(bytes.constData(), size_t(bytes.size()));
    if (const TextEncoding* usual = statedCharset(text).empty() ? chosen(preferred) : nullptr)
        if (const auto valid = TextEncodings::decode(bytes, charsetOf(*usual))) return {*valid, usual->name};
    const QByteArray guessed = QByteArray::fromStdString(guessCharset(text).charset);
    const TextEncoding* known = TextEncodings::ofCharset(guessed);
    return {TextEncodings::decodeLeniently(bytes, guessed), QString(known ? known->name : guessed.constData())};
}

// Only the newest copy is kept, and the engine may still be reading it: it is replaced in one go.
QString keep(const QString& name, const QByteArray& utf8) {
    QDir folder(LibraryFiles::libraryFolder() + "/.TempSubtitle");
    for (const QString& old : folder.entryList(QDir::Files | QDir::Hidden))
        if (old != name) folder.remove(old);
    const QString path = folder.filePath(name);
    return replaceFile(path, utf8) ? path : QString();
}

}  // namespace

QString subtitleBeside(const QString& filmPath) {
    const QFileInfo movie(filmPath);
    QStringList names = DiskNames::filesIn(movie.path());
    if (!names.contains(movie.fileName()) && !movie.exists()) return {};
    names.removeIf([&](const QString& name) {
        return !FileKinds::isSubtitleName(name) ||
               !isSameName(QFileInfo(name).completeBaseName(), movie.completeBaseName());
    });
    names.sort(Qt::CaseInsensitive);
    QFileInfoList files;
    for (const QString& name : names) files.append(QFileInfo(movie.dir(), name));
    const auto best = std::min_element(files.begin(), files.end(),
                                       [](const QFileInfo& a, const QFileInfo& b) { return rankOf(a) < rankOf(b); });
    return best == files.end() ? QString() : best->filePath();
}

bool isVobSub(const QString& path) {
    if (!path.endsWith(".sub", Qt::CaseInsensitive)) return false;
    const QFileInfo file(path);
    const QString base = file.path() + '/' + file.completeBaseName();
    if (DiskNames::exists(base + ".idx") || DiskNames::exists(base + ".IDX")) return true;
    const auto content = DiskNames::open(path);
    return content->isOpen() && content->read(4) == QByteArray("\0\0\1\xBA", 4);
}

Utf8Subtitle subtitleAsUtf8(const QString& path, const QString& encoding, const QString& preferred) {
    const auto file = DiskNames::open(path);
    if (!file->isOpen() || file->size() > largestFile) return {};
    const Text text = read(file->readAll(), encoding, preferred);
    if (text.text.isEmpty()) return {};
    return {keep(QFileInfo(path).fileName(), text.text.toUtf8()), text.encoding};
}
