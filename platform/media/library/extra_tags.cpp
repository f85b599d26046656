#include "platform/media/library/extra_tags.h"

#include <QFile>
#include <QtEndian>
#include <algorithm>
#include <array>
#include <cstring>

#include "platform/foundation/disk_names.h"
#include "platform/media/libav.h"

namespace {

constexpr qint64 largestTag = 16 << 20;

quint32 numberAt(const QByteArray& bytes, qsizetype place) {
    return place >= 0 && place + 4 <= bytes.size() ? qFromLittleEndian<quint32>(bytes.constData() + place) : 0;
}

QByteArray piece(QFile& file, qint64 start, qint64 length) {
    return start >= 0 && length <= largestTag && file.seek(start) ? file.read(length) : QByteArray();
}

// Names and texts, and behind them a footer that tells how much they take. ID3's old tag may follow.
void addApeTags(AVFormatContext& context, QFile& file, int flags) {
    constexpr int footerSize = 32, oldTagSize = 128;
    qint64 end = file.size();
    if (piece(file, end - oldTagSize, 3) == "TAG") end -= oldTagSize;
    const QByteArray footer = piece(file, end - footerSize, footerSize);
    if (!footer.startsWith("APETAGEX")) return;
    const QByteArray items = piece(file, end - numberAt(footer, 12), qint64(numberAt(footer, 12)) - footerSize);
    for (qsizetype place = 0; place + 8 < items.size();) {
        const qsizetype length = numberAt(items, place), name = place + 8, nameEnd = items.indexOf('\0', name);
        const bool isText = (numberAt(items, place + 4) >> 1 & 3) == 0;
        if (nameEnd < 0 || length > items.size() - nameEnd - 1) return;
        const QByteArray text = items.sliced(nameEnd + 1, length);
        if (isText && length > 0) av_dict_set(&context.metadata, items.constData() + name, text.constData(), flags);
        place = nameEnd + 1 + length;
    }
}

// Any raw sound may begin with ID3, so FFmpeg reads that chunk as if it were some.
void addId3Chunk(AVFormatContext& context, QFile& file, const QByteArray& name) {
    constexpr int mostChunks = 100;
    qint64 place = 12;
    for (int i = 0; i < mostChunks; i++) {
        const QByteArray head = piece(file, place, 8);
        if (head.size() < 8) return;
        place += 8;
        if (head.startsWith("id3 ") || head.startsWith("ID3 ")) break;
        place += numberAt(head, 4) + numberAt(head, 4) % 2;
    }
    const QByteArray chunk = "subfile,,start," + QByteArray::number(place) + ",end,0,,:file:" + name;
    AVFormatContext* tags = nullptr;
    if (avformat_open_input(&tags, chunk, av_find_input_format("s16le"), nullptr) < 0) return;
    const libav::Input owner(tags);
    av_dict_copy(&context.metadata, tags->metadata, AV_DICT_DONT_OVERWRITE);
}

// ID3's old tag has room for 30 letters of each text; the last one may be a blank.
bool mayBeCut(const AVFormatContext& context) {
    return std::ranges::any_of(std::array{"title", "artist", "album"}, [&](const char* name) {
        const AVDictionaryEntry* entry = av_dict_get(context.metadata, name, nullptr, 0);
        const size_t length = entry ? strlen(entry->value) : 0;
        return length == 29 || length == 30;
    });
}

}  // namespace

void addExtraTags(AVFormatContext& context, const QString& path) {
    const bool isMp3 = !strcmp(context.iformat->name, "mp3"), isWav = !strcmp(context.iformat->name, "wav");
    const bool hasTitle = av_dict_get(context.metadata, "title", nullptr, 0);
    if (!isMp3 && !isWav) return;
    if (hasTitle && !(isMp3 && mayBeCut(context))) return;  // each file that is opened again takes its time on a share
    const std::unique_ptr<QFile> file = DiskNames::open(path);
    if (!file->isOpen()) return;
    // APE's tag goes before ID3's old one, which is at the end too.
    const bool hasNewTag = isMp3 && piece(*file, 0, 3) == "ID3";
    if (isMp3 && !(hasNewTag && hasTitle)) addApeTags(context, *file, hasNewTag ? AV_DICT_DONT_OVERWRITE : 0);
    if (isWav) addId3Chunk(context, *file, DiskNames::pathOnDisk(path));
}

QImage webpCover(const QString& path) {
    const std::unique_ptr<QFile> file = DiskNames::open(path);
    if (!file->isOpen()) return {};
    QByteArray start = piece(*file, 0, 64 << 10);
    const qsizetype type = start.indexOf("image/webp"), picture = type < 0 ? -1 : start.indexOf("RIFF", type);
    if (picture < 0) return {};
    return QImage::fromData(piece(*file, picture, qint64(numberAt(start, picture + 4)) + 8), "WEBP");
}
