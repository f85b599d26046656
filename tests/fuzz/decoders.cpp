// Our own decoders, each with the tracks of any container that they can take.
#include "engine/base/demuxer_type.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "tests/engine/codecs/film.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/probe.h"

namespace {

// Named one by one, so that no other driver steps in.
std::vector<std::string> rows_of(const std::string& driver, const std::vector<codecs_t>& table) {
    // Gathers the table's rows for one driver, in the order of the table.
    std::vector<std::string> names;
    for (const codecs_t& row : table)
        if (row.drv == driver) names.push_back(row.name);
    return names;
}

void decode_sound(const std::vector<std::string>& rows, std::span<const uint8_t> bytes) {
    reset_bridge();
    // No reader is named, so the container is recognized from the bytes, and any that has sound
    // will do.
    const opened_file file(new_memory_stream(bytes.data(), int(bytes.size())), "", -1, -2, -2);
    if (!file || file->type == DEMUXER_TYPE_PLAYLIST || !file->audio->sh) return;
    auto* const sh = static_cast<sh_audio_t*>(file->audio->sh);
    if (!init_best_audio_codec(sh, rows, {})) return;
    int rate = 0, channels = 0, format = 0;
    const bool is_heard = init_audio_filters(sh, sh->samplerate, &rate, &channels, &format);
    // If the filters can't be set up, nothing is decoded, but uninit_audio() below still runs.
    for (int i = 0; i < 100 && is_heard && mp_decode_audio(sh, 4096) == 0; i++) {
        touch(sh->a_out_buffer.data(), sh->a_out_buffer_len);
        // Takes the sound away as a player would, so the next round has room to fill again.
        sh->a_out_buffer_len = 0;
        // Both come in the midst of decoding, so that the rounds after them show whether the
        // decoder can go on.
        if (i == 5) resync_audio_stream(sh);
        if (i == 7) skip_audio_frame(sh);
    }
    uninit_audio(sh);
}

void decode_pictures(const std::vector<std::string>& rows, std::span<const uint8_t> bytes) {
    reset_bridge();
    // The list is a global that has to be set before the film is opened. The film takes a file
    // name, hence fuzz_file().
    video_codec_list = rows;
    film film(fuzz_file(bytes));
    // Pictures are dropped after each step, so they don't pile up in memory.
    for (int i = 0; i < 30 && film && film.step(); i++) film.shown.clear();
}

}  // namespace

std::map<std::string, fuzz_parser> fuzz_parsers() {
    // Has to come first: rows_of() reads the codec tables.
    parse_codec_cfg(nullptr);
    std::map<std::string, fuzz_parser> parsers;
    const auto add = [&](const std::string& driver, const std::vector<codecs_t>& table, auto decode) {
        const std::vector<std::string> rows = rows_of(driver, table);
        // FFmpeg's decoders aren't ours, and a driver without rows in the table could not be
        // chosen by name.
        if (driver != "ffmpeg" && !rows.empty())
            parsers[driver] = [=](std::span<const uint8_t> bytes) { decode(rows, bytes); };
    };
    for (auto driver = mpcodecs_ad_drivers; *driver; driver++)
        add((*driver)->info->short_name, audio_codecs, decode_sound);
    for (auto driver = mpcodecs_vd_drivers; *driver; driver++)
        add((*driver)->info->short_name, video_codecs, decode_pictures);
    return parsers;
}
