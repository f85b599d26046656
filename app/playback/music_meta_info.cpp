#include "app/playback/music_meta_info.h"

#include "platform/media/library/media_probe.h"

MusicInfo MusicInfo::fromPath(const QString& path) {
    const MediaProbe probe(path);
    return {probe.tag("title"), probe.tag("artist"), probe.tag("album"), probe.artwork()};
}
