// Subtitles in all their forms: texts, pictures, captions and teletext.
#include <algorithm>

#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/pictures/vobsub.h"
#include "engine/subtitles/sub_reader.h"
#include "engine/subtitles/teletext.h"
#include "engine/subtitles/tivo/tivo_captions.h"
#include "engine/subtitles/track.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/engine_bridge.h"

namespace {

using byte_span = std::span<const uint8_t>;

// Asks for the visible events at times far apart and reduces their text to plain words, then steps
// to a neighbouring event. A track that is null, as when nothing could be read, is accepted.
void show(const std::shared_ptr<subtitle_track>& track) {
    int64_t next_change = 0;
    for (const int64_t time : {0, 1000, 60'000, 3'600'000}) {
        if (!track) return;
        for (const ass_event_t& event : track->visible(time, next_change)) ass_plain_text(event.Text);
        track->step(time, 1);
    }
}

void read_text(byte_span bytes) {
    const std::string text = subtitle_file_text(text_of(bytes), "film.srt", "");
    const auto set = sub_read_file(text, 25);
    if (!set) return;
    // Has to come before the merging, which works on the same list of subtitles.
    show(ass_read_subdata(*set));
    merge_overlapping(set->subtitles);
}

void read_ass(byte_span bytes) {
    show(ass_read_stream(text_of(bytes)));
}

void read_markup(byte_span bytes) {
    const std::string text = text_of(bytes);
    // The text itself is the last of them, so the ASS reader also gets markup that no converter
    // has put in order.
    for (const std::string& ass : {subassconvert_subrip(text), subassconvert_plain(text), subassconvert_microdvd(text),
                                   subassconvert_subrip(webvtt_to_subrip(text)), text})
        ass_plain_text(ass);
    subtitle_t entry;
    sub_add_text(entry, text, 10, true);
    sub_add_text(entry, text, 20, false);
    // 15 lies between the two numbers given above, so there is text on either side of it when the
    // clearing comes.
    sub_clear_text(entry, 15);
}

void draw(spudec_handle_t& spu, int64_t now) {
    spudec_heartbeat(spu, now);
    if (!spudec_visible(spu)) return;
    // Once at the size that the decoder was made for, and once scaled down.
    for (const auto& [width, height] : {std::pair(720, 576), {320, 200}})
        spudec_draw_scaled(spu, width, height,
                           [](int, int, int w, int h, const uint8_t* src, const uint8_t* alpha, int stride) {
                               // The last row counts only with its width, not with the whole
                               // stride: three rows of 10 with a stride of 16 end at 2 * 16 + 10 =
                               // 42.
                               touch(src, int64_t(h - 1) * stride + w);
                               touch(alpha, int64_t(h - 1) * stride + w);
                           });
}

// The index, a zero, and the packets that it refers to.
void read_vobsub(byte_span bytes) {
    // Without a zero everything is index, and the stream of packets is empty. Otherwise the stream
    // begins with the zero itself, so places in the index count from there.
    const auto end = std::ranges::find(bytes, 0);
    const std::string index(bytes.begin(), end);
    vobsub_t set;
    set.sub.reset(new_memory_stream(std::to_address(end), int(bytes.end() - end)));
    vobsub_parse_index(set, index);
    // Comes after the index has been parsed, since that is what fills extradata.
    const auto spu = spudec_new_scaled(std::nullopt, 720, 576, set.extradata);
    for (int track = 0; track < int(set.tracks.size()); track++) {
        const auto packet = vobsub_get_packet(set, track, 1'000'000);
        if (!packet) continue;
        spudec_assemble(*spu, packet->data, packet->time);
        draw(*spu, packet->time + 9000);
    }
}

// Packets behind their lengths, each shown a while later.
void read_dvd_subtitles(byte_span bytes) {
    const auto spu = spudec_new_scaled(std::nullopt, 720, 576, "");
    for (int64_t time = 0; bytes.size() > 2; time += 9000) {
        // The length has its high byte first: 1 and 2 mean 258. It is cut to what is left, so
        // subspan() stays inside. A length of zero still uses up its two bytes, and so the loop
        // ends.
        const size_t size = std::min<size_t>(bytes[0] << 8 | bytes[1], bytes.size() - 2);
        spudec_assemble(*spu, bytes.subspan(2, size), time);
        bytes = bytes.subspan(2 + size);
        // Half of the 9000 between two packets, so each is drawn before the next one arrives.
        draw(*spu, time + 4500);
    }
}

void read_palette(byte_span bytes) {
    // This parser opens its file by name.
    vobsub_parse_ifo(fuzz_file(bytes), true);
}

void read_captions(byte_span bytes) {
    if (bytes.empty()) return;
    constexpr void (*kinds[])(byte_span) = {subcc_process_data, subcc_process_a53, subcc_process_packet};
    // The first byte chooses both the channel and the kind, so mutation reaches each pair. A 6
    // gives channel 1 + 6 % 4 = 3 and kind 6 / 4 % 3 = 1, which is subcc_process_a53.
    captions_channel = 1 + bytes[0] % 4;
    kinds[bytes[0] / 4 % 3](bytes.subspan(1));
    // Captions are kept between calls. What this input left must not reach the next one.
    subcc_reset();
    subcc_close();
}

void read_tivo_captions(byte_span bytes) {
    captions_channel = 1;
    // Goes by threes, and one or two bytes left at the end are dropped.
    for (; bytes.size() >= 3; bytes = bytes.subspan(3)) tivo_caption_bytes(bytes.first(3));
    ty_clear_captions();
    ty_end_captions();
}

void read_teletext(byte_span bytes) {
    tt_stream_props page;
    // The variable serves both ways: it brings the page's settings in and holds the decoder
    // afterwards.
    void* decoder = &page;
    if (teletext_control(nullptr, TV_VBI_CONTROL_START, &decoder) != VBI_CONTROL_TRUE) return;
    // Only whole units are decoded, as the decoder gets a pointer without a length.
    for (; bytes.size() >= TT_UNIT_SIZE; bytes = bytes.subspan(TT_UNIT_SIZE)) {
        teletext_control(decoder, TV_VBI_CONTROL_DECODE_DVB, const_cast<uint8_t*>(bytes.data()));
        update_teletext(decoder);
    }
    // The display has to let go of the decoder before it is stopped.
    update_teletext(nullptr);
    teletext_control(decoder, TV_VBI_CONTROL_STOP, nullptr);
}

// Resets the bridge before each input, so a failure depends on that input and not on the ones
// before it.
fuzz_parser quietly(void (*parse)(byte_span)) {
    return [=](byte_span bytes) {
        reset_bridge();
        parse(bytes);
    };
}

}  // namespace

std::map<std::string, fuzz_parser> fuzz_parsers() {
    return {{"text", quietly(read_text)},         {"ass", quietly(read_ass)},
            {"markup", quietly(read_markup)},     {"vobsub", quietly(read_vobsub)},
            {"dvd", quietly(read_dvd_subtitles)}, {"palette", quietly(read_palette)},
            {"captions", quietly(read_captions)}, {"tivo", quietly(read_tivo_captions)},
            {"teletext", quietly(read_teletext)}};
}
