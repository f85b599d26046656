#include "platform/media/library/media_probe.h"

#include <QLocale>
#include <QRegularExpression>
#include <QScopeGuard>
#include <algorithm>
#include <cmath>

#include "platform/decoding/ffmpeg_versions.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/text_encoding.h"
#include "platform/media/libav.h"
#include "platform/media/library/extra_tags.h"
#include "platform/media/pictures/frame_image.h"
#include "platform/text/charset.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
}

namespace {

bool isLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Words in Latin letters have few accents, and seldom two side by side.
bool isLatin(const QByteArray& text) {
    int accents = 0, inARow = 0;
    bool hasLetters = false;
    for (const char c : text + ' ') {
        const bool isAccent = uint8_t(c) >= 0x80;
        inARow = isAccent ? inARow + 1 : 0;
        accents += isAccent;
        hasLetters |= isLetter(c);
        if (inARow > 2) return false;
        if (isAccent || isLetter(c)) continue;
        if (accents > 1 && !hasLetters) return false;
        accents = 0;
        hasLetters = false;
    }
    return true;
}

// What old texts in this language are written in, unless that is the western charset.
std::string_view usualCharset(const QLocale& locale) {
    switch (locale.language()) {
        case QLocale::Chinese:
            return locale.script() == QLocale::TraditionalHanScript ? "BIG5-HKSCS" : "GB18030";
        case QLocale::Japanese:
            return "CP932";
        case QLocale::Korean:
            return "CP949";
        case QLocale::Bosnian:
        case QLocale::Croatian:
        case QLocale::Czech:
        case QLocale::Hungarian:
        case QLocale::Polish:
        case QLocale::Romanian:
        case QLocale::Serbian:
        case QLocale::Slovak:
        case QLocale::Slovenian:
            return "WINDOWS-1250";
        case QLocale::Estonian:
        case QLocale::Latvian:
        case QLocale::Lithuanian:
            return "WINDOWS-1257";
        default:
            return {};
    }
}

// Many read their desktop in English, and dates as at home.
QLocale homeLocale() {
    for (const char* name : {"LC_TIME", "LANG"})
        if (const QLocale home(qEnvironmentVariable(name)); !usualCharset(home).empty()) return home;
    return QLocale::system();
}

// A title alone may be a word in several languages: most likely it is a western one, or one of the user's.
QByteArray charsetOf(const QByteArray& texts) {
    const QLocale home = homeLocale();
    const std::string_view usual = usualCharset(home);
    // Those who write "ű" or "ū" have the most letters that look like western ones.
    const bool hasLongU = home.language() == QLocale::Hungarian || usual == "WINDOWS-1257";
    const CharsetGuess guess = guessCharset(texts.toStdString(), hasLongU ? "" : usual);
    // Vietnamese in Unicode looks like the old one, in which "Tình" would have its tone on the "T".
    static const QRegularExpression strayTone("(?<![aeiouyAEIOUY\\x80-\\xFF])[\\xCC\\xD2\\xDE\\xEC\\xF2]");
    if (guess.charset == "WINDOWS-1258" && QString::fromLatin1(texts).contains(strayTone)) return "WINDOWS-1252";
    // ISO-8859-2 has the same languages, on other systems.
    const bool isOurs = guess.charset == usual || (guess.charset == "ISO-8859-2" && usual == "WINDOWS-1250");
    static constexpr QLocale::Language likeTurkish[] = {QLocale::Czech, QLocale::Icelandic, QLocale::Slovak,
                                                        QLocale::Vietnamese};
    const bool isLikely =
        isOurs || (guess.charset == "WINDOWS-1254" && !std::ranges::count(likeTurkish, home.language()));
    // However often they come, "û" and "é" are French: those who write "ű" or "ū" have other letters beside them.
    const bool isFrench = !hasLongU && std::ranges::all_of(texts, [](char one) {
        return uint8_t(one) < 0x80 || one == '\xFB' || one == '\xE9' || one == '\xC9';
    });
    const bool isOther = guess.sure || guess.notWestern > (isLikely ? 8 : 22) || !isLatin(texts);
    return isOther && !isFrench ? QByteArray::fromStdString(guess.charset) : "WINDOWS-1252";
}

bool decodeFirstPicture(AVFormatContext& context, const AVStream& stream, AVFrame& frame) {
    const AVCodec* codec = avcodec_find_decoder(stream.codecpar->codec_id);
    AVCodecContext* decoder = avcodec_alloc_context3(codec);
    AVPacket* packet = av_packet_alloc();
    const auto release = qScopeGuard([&] {
        avcodec_free_context(&decoder);
        av_packet_free(&packet);
    });
    if (!codec || !decoder || !packet || avcodec_parameters_to_context(decoder, stream.codecpar) < 0) return false;
    decoder->max_pixels = 8192 * 4352;
    if (avcodec_open2(decoder, codec, nullptr) < 0) return false;
    constexpr int mostPackets = 500;
    for (int count = 0; count < mostPackets && av_read_frame(&context, packet) >= 0; count++) {
        if (packet->stream_index == stream.index) avcodec_send_packet(decoder, packet);
        av_packet_unref(packet);
        if (avcodec_receive_frame(decoder, &frame) >= 0) return true;
    }
    avcodec_send_packet(decoder, nullptr);
    return avcodec_receive_frame(decoder, &frame) >= 0;
}

// Clockwise, in steps of 90 degrees.
double turnOf(const AVStream& stream) {
    const uint8_t* matrix = streamSideData(stream, AV_PKT_DATA_DISPLAYMATRIX);
    const double degrees = matrix ? av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix)) : 0;
    return std::isfinite(degrees) ? -std::round(degrees / 90) * 90 : 0;
}

}  // namespace

MediaProbe::MediaProbe(const QString& path)
    : path_(path), context_(libav::openFile(DiskNames::pathOnDisk(path).toStdString()).release()) {
    if (!context_) return;
    addExtraTags(*context_, path);
    QByteArray texts;  // each once: a name that stands twice tells no more
    for (const char* name : {"title", "artist", "album", "album_artist"}) {
        const AVDictionaryEntry* entry = av_dict_get(context_->metadata, name, nullptr, 0);
        const auto bytes = entry ? unmarkedBytes(entry->value) : std::nullopt;
        if (bytes && !texts.contains(*bytes)) texts += *bytes + '\n';
    }
    if (!texts.isEmpty()) charset_ = charsetOf(texts);
}

MediaProbe::~MediaProbe() {
    avformat_close_input(&context_);
}

// Of a text that doesn't say how it is to be read, as old MP3, WAV and RealAudio files have it. What ID3 has for
// Latin-1 is whatever its writer's computer used; FFmpeg has already made UTF-8 of it.
std::optional<QByteArray> MediaProbe::unmarkedBytes(const char* value) const {
    const std::optional<QString> text = TextEncodings::decode(value, "UTF-8");
    if (!text) return value;
    static constexpr std::string_view withId3[] = {"mp3", "aac", "wav", "aiff"};
    const auto isBeyond = [&](char16_t limit) {
        return std::ranges::any_of(*text, [limit](QChar c) { return c.unicode() > limit; });
    };
    if (!std::ranges::count(withId3, context_->iformat->name) || !isBeyond(0x7F) || isBeyond(0xFF)) return {};
    return text->toLatin1();
}

QString MediaProbe::valueIn(const AVDictionary* tags, const char* name) const {
    const AVDictionaryEntry* entry = av_dict_get(tags, name, nullptr, 0);
    if (!entry) return {};
    const std::optional<QByteArray> bytes = unmarkedBytes(entry->value);
    return bytes ? TextEncodings::decodeLeniently(*bytes, charset_) : QString::fromUtf8(entry->value);
}

QString MediaProbe::fileTag(const char* name) const {
    return context_ ? valueIn(context_->metadata, name) : QString();
}

QString MediaProbe::tag(const char* name) const {
    QString value = fileTag(name);
    // Ogg files keep their tags with the stream.
    for (unsigned i = 0; context_ && value.isNull() && i < context_->nb_streams; ++i)
        value = valueIn(context_->streams[i]->metadata, name);
    return value;
}

QImage MediaProbe::artwork() const {
    QImage image;
    for (unsigned i = 0; context_ && i < context_->nb_streams && image.isNull(); ++i) {
        const AVStream* stream = context_->streams[i];
        if (stream->disposition & AV_DISPOSITION_ATTACHED_PIC)
            image.loadFromData(stream->attached_pic.data, stream->attached_pic.size);
    }
    return image.isNull() && context_ ? webpCover(path_) : image;
}

QImage MediaProbe::thumbnail(int side) {
    if (!context_) return {};
    const auto findPictures = [this] { return av_find_best_stream(context_, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0); };
    if (findPictures() < 0) avformat_find_stream_info(context_, nullptr);  // files without a header
    const int index = findPictures();
    AVFrame* frame = av_frame_alloc();
    const auto release = qScopeGuard([&] { av_frame_free(&frame); });
    if (index < 0 || !frame || !decodeFirstPicture(*context_, *context_->streams[index], *frame)) return {};
    const QSize size = QSize(frame->width, frame->height).scaled(side, side, Qt::KeepAspectRatioByExpanding);
    return imageOf(*frame, size)
        .copy((size.width() - side) / 2, (size.height() - side) / 2, side, side)
        .transformed(QTransform().rotate(turnOf(*context_->streams[index])));
}
