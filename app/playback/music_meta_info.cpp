#include "app/playback/music_meta_info.h"

#include <QFile>
#include <memory>

extern "C" {
#include <libavformat/avformat.h>
}

KVMusicMetaInfo KVMusicMetaInfo::fromPath(const QString& path) {
    AVFormatContext* opened = nullptr;
    const QByteArray name = "file:" + QFile::encodeName(path);
    if (avformat_open_input(&opened, name.constData(), nullptr, nullptr) < 0) return {};
    const auto close = [](AVFormatContext* context) { avformat_close_input(&context); };
    const std::unique_ptr<AVFormatContext, decltype(close)> context(opened, close);

    KVMusicMetaInfo info;
    // Ogg files keep their tags with the stream.
    const auto read = [&](const char* key) {
        const AVDictionaryEntry* entry = av_dict_get(context->metadata, key, nullptr, 0);
        for (unsigned i = 0; !entry && i < context->nb_streams; ++i)
            entry = av_dict_get(context->streams[i]->metadata, key, nullptr, 0);
        return entry ? QString::fromUtf8(entry->value) : QString();
    };
    info.title = read("title");
    info.artist = read("artist");
    info.album = read("album");
    for (unsigned i = 0; i < context->nb_streams && info.artwork.isNull(); ++i) {
        const AVStream* stream = context->streams[i];
        if (stream->disposition & AV_DISPOSITION_ATTACHED_PIC)
            info.artwork.loadFromData(stream->attached_pic.data, stream->attached_pic.size);
    }
    return info;
}
