// MPEG audio, WAV and FLAC files: finds out which of them a file is, and where it begins.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/sound/flac_frames.h"
#include "engine/demux/sound/id3.h"
#include "engine/demux/sound/sound_file.h"

namespace {

constexpr size_t SEARCHED = 30000;      // bytes
constexpr size_t SEARCHED_LIVE = 3000;  // a station is joined in the middle of a frame, and every byte takes its time

bool has_our_name(const demuxer_t& demuxer) {
    const std::string_view name = demuxer.filename, extension = name.substr(name.rfind('.') + 1);
    return std::ranges::any_of(std::array{"mp1", "mp2", "mp3", "mpa", "wav", "flac", "fla"},
                               [&](const char* ours) { return equals_ignoring_case(extension, ours); });
}

// Many containers have our formats inside. Only a name, or the lack of a beginning, excuses what stands before them.
bool may_pass_over(const demuxer_t& demuxer, std::span<const uint8_t> junk) {
    if (demuxer.forced || std::ranges::all_of(junk, [](uint8_t byte) { return !byte; })) return true;
    const uint32_t magic = byte_reader(junk).le32();
    for (const uint32_t container : {fourcc("RIFF"), fourcc("RF64"), fourcc("FORM"), fourcc("\0\0\1\xBA")})
        if (magic == container) return false;
    return has_our_name(demuxer) || demuxer.stream->end_pos <= 0;
}

using format_opener = bool (*)(demuxer_t&, byte_window&);

format_opener format_at(byte_window& window, size_t offset) {
    const auto head = window.peek(offset + 12).subspan(offset);
    if (head[0] == 0xFF) {
        if (begins_mpeg_audio(window, offset)) return open_mpeg_audio;
        return begins_flac_frames(window, offset) ? open_flac : nullptr;
    }
    if (head[0] != 'f' && head[0] != 'R') return nullptr;
    byte_reader bytes(head);
    const uint32_t magic = bytes.le32();
    bytes.skip(4);
    if (magic == fourcc("RIFF") && bytes.le32() == fourcc("WAVE")) return open_wav;
    return magic == fourcc("fLaC") ? open_flac : nullptr;
}

bool find_and_open(demuxer_t& demuxer) {
    byte_window window(demuxer.stream);
    read_leading_id3v2(demuxer, window);
    demuxer.movi_start = window.tell();
    const bool thorough = demuxer.forced || has_our_name(demuxer);
    const size_t searched = thorough ? SEARCHED : SEARCHED_LIVE;
    for (size_t offset = 0; offset < searched && window.peek(offset + 1).size() > offset; offset++) {
        const format_opener open = format_at(window, offset);
        if (!open) continue;
        if (!may_pass_over(demuxer, window.peek(offset).first(offset))) return false;
        window.skip(int64_t(offset));
        return open(demuxer, window);
    }
    return false;
}

int demux_audio_open(demuxer_t& demuxer) {
    if (!find_and_open(demuxer)) {
        // Looser checks than ours would take it for something else.
        if (!demuxer.declined && has_our_name(demuxer)) std::ignore = demux_decline(demuxer, "not what its name says");
        return 0;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_audio: audio data 0x%X - 0x%X  \n", unsigned(demuxer.movi_start),
           unsigned(demuxer.movi_end));
    return DEMUXER_TYPE_AUDIO;
}

// A "+" before the reader's name passes over the verdict of the check.
demuxer_t* demux_audio_opened(demuxer_t& demuxer) {
    return demuxer.priv ? &demuxer : nullptr;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_audio = {
    .info = "Audio demuxer",
    .name = "audio",
    .shortdesc = "Audio only",
    .author = "",
    .comment = "Audio only files",
    .type = DEMUXER_TYPE_AUDIO,
    .safe_check = 0,
    .check_file = demux_audio_open,
    .fill_buffer = sound_file_fill_buffer,
    .open = demux_audio_opened,
    .seek = sound_file_seek,
    .control = sound_file_control,
};
