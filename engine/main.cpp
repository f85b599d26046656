// `tovarin`: plays files without the application.
//
//   tovarin [--fast] [--report] [--seek S] [ENGINE OPTIONS] FILE...
//
// --fast    no waiting for clocks, and the sound goes nowhere unless -ao names a place
// --report  one JSON object for each file on standard output, and nothing else there
// --seek S  from second S on, or from a time such as 1:02:03
//
// The exit code is 0 only when every file played to its end.
extern "C" {
#include <libavutil/md5.h>
#include <libavutil/mem.h>
}

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/audio/af_format.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/lavc.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/engine.h"
#include "engine/control/option_table.h"
#include "engine/control/player.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/subtitles.h"

namespace {

// Owns the state that libavutil allocates; copying is ruled out because two owners would free it
// twice. finish() gives the digest as 32 hexadecimal digits.
class md5 {
  public:
    md5() : state_(av_md5_alloc()) { av_md5_init(state_); }
    ~md5() { av_free(state_); }
    md5(const md5&) = delete;
    void add(const void* data, size_t length) { av_md5_update(state_, static_cast<const uint8_t*>(data), length); }
    std::string finish() {
        uint8_t digest[16];
        av_md5_final(state_, digest);
        // The final step leaves a used-up state, so it is set up again here and the same object
        // can hash the next file.
        av_md5_init(state_);
        std::string text;
        // Two digits and the closing zero.
        char digits[3];
        for (const uint8_t byte : digest) {
            std::snprintf(digits, sizeof digits, "%02x", byte);
            text += digits;
        }
        return text;
    }

  private:
    AVMD5* state_;
};

// Set by --report. Without it, pictures are neither counted nor hashed.
bool reporting;

// What has been seen and heard of the present file.
struct play_record {
    md5 picture_hash, sound_hash;
    int64_t pictures = 0, sound_bytes = 0;
    // -1 as long as nothing has come.
    double first_picture_ms = -1, first_sound_ms = -1;
} record;

double milliseconds_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Takes row_bytes of each row and not the whole stride, so padding between the rows has no
// influence on the hash.
void hash_picture(const shown_picture& picture) {
    for (int plane = 0; plane < 3; plane++) {
        for (int y = 0; y < picture.plane_height(plane); y++)
            record.picture_hash.add(picture.planes[plane] + int64_t(y) * picture.strides[plane],
                                    size_t(picture.row_bytes(plane)));
    }
}

// Gives a quoted JSON string. The text is made UTF-8 first, and its bytes from 128 up are passed
// on as they are.
std::string json(const std::string& text) {
    std::string result = "\"";
    for (const char c : to_utf8(text)) {
        char escape[8] = {c, 0};
        if (c == '"' || c == '\\') std::snprintf(escape, sizeof escape, "\\%c", c);
        if (static_cast<unsigned char>(c) < 32) std::snprintf(escape, sizeof escape, "\\u%04x", c);
        result += escape;
    }
    return result + '"';
}

std::string codec_name(const sh_common_t& sh, bool audio) {
    const AVCodecID id = mp_stream_codec_id(sh, audio);
    return id == AV_CODEC_ID_NONE ? "unknown" : avcodec_get_name(id);
}

std::string json_track(const char* kind, int id, const std::string& codec, const sh_common_t& sh) {
    return std::string("{\"kind\": \"") + kind + "\", \"id\": " + std::to_string(id) + ", \"codec\": " + json(codec) +
           ", \"language\": " + json(sh.lang) + ", \"name\": " + json(sh.name) + "}";
}

// Without a demuxer the list is "[]". The stream tables may have empty slots, which are passed
// over.
std::string json_tracks(const demuxer_t* demuxer) {
    std::vector<std::string> tracks;
    if (demuxer) {
        for (const sh_video_t* sh : demuxer->v_streams)
            if (sh) tracks.push_back(json_track("video", sh->vid, codec_name(*sh, false), *sh));
        for (const sh_audio_t* sh : demuxer->a_streams)
            if (sh) tracks.push_back(json_track("audio", sh->aid, codec_name(*sh, true), *sh));
        for (const sh_sub_t* sh : demuxer->s_streams)
            if (sh) tracks.push_back(json_track("subtitles", sh->sid, sh_sub_type2str(sh->type), *sh));
    }
    std::string text;
    // The comma goes in front of each track but the first, which finds the text still empty.
    for (const std::string& track : tracks) text += (text.empty() ? "" : ", ") + track;
    return "[" + text + "]";
}

// An empty string when there is no such stream or no codec was chosen for it.
std::string json_driver(const sh_common_t* sh) {
    return json(sh && sh->codec ? sh->codec->drv : "");
}

// Installed as `file_listener` by --report. It prints the object of one file and then clears the
// record, so that the next file starts from nothing.
void report(const mp_context_t& player) {
    const bool opened = player.demuxer && player.demuxer->type != DEMUXER_TYPE_PLAYLIST;
    // A file that never opened is still reported if it ended in any other way than `finished`.
    if (!opened && player.eof == file_end::finished) return;  // a playlist: its files follow
    const bool played = player.eof == file_end::finished;
    const std::string error = player.eof == file_end::stopped ? "It was stopped." : player.error.text();
    // Bytes of one sample over all channels: 2 channels of 16 bits give 2 * 16 / 8 = 4, so 176400
    // bytes count as 44100 samples. It may be 0, which the division below guards against.
    const int frame = ao_data.channels * af_fmt2bits(ao_data.format) / 8;
    // finish() and exchange(0) reset what they read, so just the counters and times are left to
    // clear afterwards.
    std::printf(
        "{\"file\": %s, \"result\": \"%s\", \"error\": %s, \"demuxer\": %s, \"seconds\": %.3f, \"tracks\": %s, "
        "\"pictures\": %lld, \"picture_hash\": \"%s\", \"samples\": %lld, \"sound_hash\": \"%s\", "
        "\"first_picture_ms\": %.1f, \"first_sound_ms\": %.1f, \"video_decoder\": %s, \"audio_decoder\": %s, "
        "\"subtitles\": %d}\n",
        json(masked_url(player.filename)).c_str(), played ? "played" : "failed", json(played ? "" : error).c_str(),
        json(player.demuxer ? player.demuxer->desc->name : "").c_str(), engine_length.load(),
        json_tracks(player.demuxer).c_str(), static_cast<long long>(record.pictures),
        record.picture_hash.finish().c_str(), static_cast<long long>(frame ? record.sound_bytes / frame : 0),
        record.sound_hash.finish().c_str(), record.first_picture_ms, record.first_sound_ms,
        json_driver(player.sh_video).c_str(), json_driver(player.sh_audio).c_str(), subtitles_shown.exchange(0));
    // Output to a pipe is buffered in blocks; without the flush a reader would get the object
    // late.
    std::fflush(stdout);
    // The zeros also make the next picture and the next sound count as the first of their file.
    record.pictures = record.sound_bytes = 0;
    record.first_picture_ms = record.first_sound_ms = -1;
}

// Cuts off fractions: 3725.9 becomes 3725 and then 1:02:05, from 3725 / 3600, 62 % 60 and 3725 %
// 60.
std::string clock_time(double seconds) {
    char text[32];
    const int whole = int(seconds);
    std::snprintf(text, sizeof text, "%d:%02d:%02d", whole / 3600, whole / 60 % 60, whole % 60);
    return text;
}

}  // namespace

// The screen of `tovarin` is the terminal.

void show_film_picture(std::shared_ptr<const shown_picture> picture) {
    if (!reporting) return;
    // The count is tested before it goes up, so the time is taken at the first picture alone.
    if (!record.pictures++) record.first_picture_ms = milliseconds_since(file_started);
    hash_picture(*picture);
}
// The carriage return lets each position overwrite the last one on the same terminal line. A
// length of 0 or less counts as unknown and is left out.
void position_moved() {
    // Read once, so that both tests and the text use the same value even if another thread changes
    // it.
    const double length = engine_length;
    mp_msg(MSGT_AVSYNC, MSGL_STATUS, "\r%s%s%s ", clock_time(engine_position).c_str(), length > 0 ? " / " : "",
           length > 0 ? clock_time(length).c_str() : "");
}
void tell_prefill(double percent) {
    mp_msg(MSGT_CACHE, MSGL_STATUS, "\rCache: %5.1f %% ", percent);
}
// Notices about the player and its tracks have no place on the terminal, so the bodies here and
// below are empty.
void tell_player(player_notice, unsigned, const Failure&) {}
bool takePlaylist(const std::vector<playlist_entry>&, const Failure&) {
    return false;
}
void addVideoTrack(int, const char*) {}
void addAudioTrack(int, const char*) {}
void addSubTrack(int, const char*) {}
void addTextSubTrack(int, const char*) {}
void videoTrackSelected(int) {}
void audioTrackSelected(int) {}
void subtitleTrackSelected(int) {}
// Prints the visible texts without their markup. An event with no text left is passed over, as it
// would give a blank line.
void subtitles_changed() {
    for (const ass_event_t& event : visible_subtitles())
        if (const std::string text = ass_plain_text(event.Text); !text.empty())
            mp_msg(MSGT_CPLAYER, MSGL_INFO, "\r%s\n", text.c_str());
}
void subtitles_gone() {}
// There is no window to measure, so the view is fixed at 1024 for any `which` but 0, and 768 for
// 0. The 1024 agrees with GetDevcieLandscapeWidth.
int view_size(int which) {
    return which ? 1024 : 768;
}
int GetDevcieLandscapeWidth() {
    return 1024;
}
bool ask_for_repair() {
    return true;
}
void rememberFile(const std::string&, const found_tracks&) {}
bool serverCredentials(const std::string&, const std::string&, std::string&, std::string&) {
    return false;
}
std::vector<std::string> cookiesFor(const std::string&, const std::string&) {
    return {};
}

// Takes its own options from the front and hands the rest to the engine. The first argument it
// doesn't know ends the loop, so --fast, --report and --seek must stand before engine options and
// files.
int main(int argc, char** argv) {
    std::vector<std::string> arguments(argv + 1, argv + argc);
    size_t used = 0;
    for (; used < arguments.size(); used++) {
        if (arguments[used] == "--fast") {
            fast_mode = true;
        } else if (arguments[used] == "--report") {
            // Messages move to standard error, which keeps standard output for the JSON objects.
            reporting = mp_msg_to_stderr = true;
            file_listener = report;
            sound_listener = [](const void* samples, int length) {
                record.sound_hash.add(samples, size_t(length));
                // Must come before the count is raised, because a count of 0 is what marks the
                // first sound.
                if (!record.sound_bytes) record.first_sound_ms = milliseconds_since(file_started);
                record.sound_bytes += length;
            };
        } else if (arguments[used] == "--seek") {
            // Borrows the engine's own parser for times, which writes to `default_load.start`, the
            // start position for the files that follow. The minimum is 0.
            const m_option_t from = {"--seek", &default_load.start, &m_type_time, M_OPT_MIN, 0};
            // Steps on to the value, so that the loop goes on behind it.
            const std::string text = ++used < arguments.size() ? arguments[used] : "";
            if (!m_type_time.parse(from, from.name, text, from.target)) return 2;
        } else {
            break;
        }
    }
    arguments.erase(arguments.begin(), arguments.begin() + long(used));
    // Without a file the help is shown. "--help" is turned into the engine's own spelling.
    if (arguments.empty() || arguments[0] == "--help") arguments = {"-help"};
    // Prints the options of this program first; "-help" stays in the arguments, so tovarin_main
    // gets it too.
    if (arguments[0] == "-help" || arguments[0] == "-h") {
        std::printf(
            "Usage: tovarin [--fast] [--report] [--seek S] [OPTIONS] FILE...\n\n"
            "  --fast    no waiting for clocks, and the sound goes nowhere unless -ao names a place\n"
            "  --report  one JSON object for each file, and nothing else on standard output\n"
            "  --seek S  start at second S\n\n");
    }
    ass_enabled = 1;  // the terminal shows the texts; "-noass" has them drawn into the pictures
    return tovarin_main(arguments);
}
