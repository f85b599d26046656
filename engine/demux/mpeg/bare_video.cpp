// MPEG-1/2, MPEG-4 and H.264 video without a container. There are no times: frames are counted.
#include "engine/demux/mpeg/bare_video.h"

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/multiplex.h"

using namespace mpeg;

namespace {

// Feeds a bare video stream to multiplex as a single track, cut into pieces without regard to
// where frames begin. On opening, the start of the data decides whether the stream is of the
// expected type, unless the demuxer was forced. As there are no times to read, the length is
// estimated by counting frames in samples of the stream, and a seek either starts at a known key
// frame and counts on, or jumps by the rate. times_are_exact_ links the two halves of seeking:
// untimed_place sets it, and note_key_frame files a key frame only while it holds.
constexpr size_t PIECE = 32 << 10, IDENTIFIED_WITHIN = 4096;
// Of a longer stream, only so many pieces are counted to guess its length.
constexpr int64_t COUNTED_PIECES = 16, COUNTED_PIECE = 256 << 10, COUNTED_REMOTE_PIECES = 2;
// Bytes that are walked through to find a time exactly. Further jumps go by the rate.
constexpr int64_t LONGEST_WALK = 48 << 20, LONGEST_REMOTE_WALK = 2 << 20;

// In halves of a frame. `unit` begins with the last byte of a start code.
int fields_begun(es_type type, byte_span unit) {
    // The MPEG-2 case reads up to the fifth byte, so shorter units count as nothing.
    if (unit.size() < 5) return 0;
    const int code = unit[0];
    if (type == ES_MPEG1) return code == 0 ? 2 : 0;
    if (type == ES_MPEG4) return code == 0xB6 ? 2 : 0;
    // Slices have type 1 or 5. The first bit after the type is set when the slice begins at
    // macroblock 0, so a picture of many slices is counted once.
    if (type == ES_H264) return ((code & 0x1F) == 1 || (code & 0x1F) == 5) && unit[1] & 0x80 ? 2 : 0;
    // MPEG-2 is counted by the picture coding extension and not by the picture's start code,
    // because the extension knows about fields.
    if (code != 0xB5 || unit[1] >> 4 != 8) return 0;
    // A structure other than 3 is a single field. A frame that repeats its first field lasts
    // three: with film at 2, 3, 2, 3 fields, four frames give 10 fields, the time of five.
    return (unit[3] & 3) != 3 ? 1 : unit[4] & 2 ? 3 : 2;
}

class bare_reader : public multiplex {
  public:
    bare_reader(demuxer_t& demuxer, es_type type) : multiplex(demuxer), video_(track_at(0, 0)) {
        const es_type found = identify_video(window_.peek(IDENTIFIED_WITHIN));
        // One opener serves MPEG-1 and MPEG-2, so the data must tell which it is; fields_begun
        // would find no extensions in MPEG-1 and count nothing. Other findings don't change the
        // type that was asked for.
        video_.type = type == ES_MPEG2 && found == ES_MPEG1 ? found : type;
        video_.type_is_certain = true;
    }
    // Twice the length, so that up to 4096 bytes after the first start code are there even if
    // zeros precede it.
    int type_of_start() { return bare_video_type(window_.peek(2 * IDENTIFIED_WITHIN), false); }

  private:
    found next_piece(piece& next) override {
        // One byte is the least to go on with; the piece takes what the window has, up to PIECE.
        // Nothing at all means the end.
        const byte_span bytes = window_.peek(1);
        next = {.of = &video_, .bytes = bytes.first(std::min(bytes.size(), PIECE))};
        window_.skip(next.bytes.size());
        return bytes.empty() ? found::end : found::piece;
    }
    bool has_one_track() const override { return true; }
    void note_key_frame(seek_point key) override {
        // After a jump by the rate the times are guesses, and filing them would spoil later seeks
        // that rely on the index.
        if (times_are_exact_) keys_.add(key);
    }
    double untimed_length() override;
    seek_point untimed_place(double time) override;

    track& video_;
    key_index keys_;
    bool times_are_exact_ = true;  // counted from the start
};

double bare_reader::untimed_length() {
    const stream_t& stream = *demuxer_.stream;
    // Counting jumps about and has to come back, so a stream that can't seek backwards gets the
    // estimate of the base class.
    if (!(stream.flags & MP_STREAM_SEEK_BW)) return multiplex::untimed_length();
    const int64_t size = demuxer_.movi_end - demuxer_.movi_start, position = tell();
    const int64_t pieces = stream.keeps_head ? COUNTED_REMOTE_PIECES : COUNTED_PIECES;
    int64_t fields = 0, counted = 0;
    // Samples are spread evenly: in 1 GiB there are 16 of them, 64 MiB apart. In a file of 1 MiB
    // the steps are as long as the samples, so it is counted whole. When may_wait() says no, the
    // samples so far must do.
    for (int64_t from = 0; from < size && may_wait(); from += std::max(size / pieces, COUNTED_PIECE)) {
        window_.jump(demuxer_.movi_start + from);
        // The 8 bytes more complete a unit whose start code lies at the very end of the sample.
        // Start codes that begin within them aren't counted.
        const byte_span bytes = window_.peek(COUNTED_PIECE + 8);
        const size_t end = std::min<size_t>(bytes.size(), COUNTED_PIECE);
        for (size_t at = find_start_code(bytes); at < end; at = find_start_code(bytes, at + 3))
            fields += fields_begun(video_.type, bytes.subspan(at + 3));
        counted += int64_t(end);
    }
    // Playback goes on from where it was, so the window must be put back before either return.
    window_.jump(position);
    if (!fields) return multiplex::untimed_length();
    // Two fields are a frame, and the sample is scaled up to the stream: 500 fields in 4 MiB at 25
    // frames per second are 10 seconds, which makes 2560 for 1 GiB.
    return double(fields) / 2 / (video_.video.fps ? video_.video.fps : 25) * double(size) / double(counted);
}

seek_point bare_reader::untimed_place(double time) {
    const seek_point guessed = multiplex::untimed_place(time);
    seek_point known = keys_.at_or_before(time).value_or(seek_point{0, demuxer_.movi_start});
    if (known.time > time) known = {0, demuxer_.movi_start};
    const int64_t walk = demuxer_.stream->keeps_head ? LONGEST_REMOTE_WALK : LONGEST_WALK;
    // A key frame known beyond the time shows that this stretch was already counted. Otherwise the
    // distance decides: from 10 MiB to a guess at 50 MiB is a walk for a local file, but a jump if
    // the stream keeps its head, where the limit is 2 MiB.
    times_are_exact_ = keys_.after(time) || guessed.pos - known.pos < walk;
    return times_are_exact_ ? known : guessed;
}

template <es_type Type>
demuxer_t* demux_mpg_es_open(demuxer_t& demuxer) {
    // The reader must be attached first, as the check below looks through its window.
    auto& reader = multiplex::attach<bare_reader>(demuxer, Type);
    // The name of a file is enough to send it here, whatever it holds.
    if (!demuxer.forced && reader.type_of_start() != demuxer.type) return nullptr;
    return multiplex::open(demuxer);
}

}  // namespace

int bare_video_type(byte_span head, bool anywhere) {
    if (!anywhere) {
        const size_t first = find_start_code(head);
        // Codes above 0xB8 belong to the system layer, such as 0xBA for a pack of a program
        // stream, so this isn't bare video.
        if (first == head.size() || head[first + 3] > 0xB8) return 0;
        // Zeros may pad the first start code; another byte before it means that the data doesn't
        // begin as video.
        if (std::ranges::any_of(head.first(first), [](uint8_t byte) { return byte; })) return 0;
        // The same amount is examined wherever the start code lies, however much the caller
        // passed.
        head = head.first(std::min(head.size(), first + IDENTIFIED_WITHIN));
    }
    switch (identify_video(head)) {
        // Both share a demuxer; bare_reader finds out which of them it has.
        case ES_MPEG1:
        case ES_MPEG2:
            return DEMUXER_TYPE_MPEG_ES;
        case ES_MPEG4:
            return DEMUXER_TYPE_MPEG4_ES;
        case ES_H264:
            return DEMUXER_TYPE_H264_ES;
        default:
            return 0;
    }
}

// The type here has to be the one that bare_video_type returns for such data, or the opener turns
// down streams that weren't forced. ES_MPEG2 stands for MPEG-1 too, until the constructor of
// bare_reader has looked at the data.
extern const demuxer_desc_t demuxer_desc_mpeg_es = multiplex::row({.info = "MPEG ES demuxer",
                                                                   .name = "mpeges",
                                                                   .shortdesc = "MPEG-ES",
                                                                   .comment = "Mpeg",
                                                                   .type = DEMUXER_TYPE_MPEG_ES,
                                                                   .open = demux_mpg_es_open<ES_MPEG2>,
                                                                   .frames = video_frames::mpeg12});

extern const demuxer_desc_t demuxer_desc_mpeg4_es = multiplex::row({.info = "MPEG4 ES demuxer",
                                                                    .name = "mpeg4es",
                                                                    .shortdesc = "MPEG-ES",
                                                                    .comment = "Mpeg",
                                                                    .type = DEMUXER_TYPE_MPEG4_ES,
                                                                    .open = demux_mpg_es_open<ES_MPEG4>,
                                                                    .frames = video_frames::mpeg4});

extern const demuxer_desc_t demuxer_desc_h264_es = multiplex::row({.info = "H.264 ES demuxer",
                                                                   .name = "h264es",
                                                                   .shortdesc = "H264-ES",
                                                                   .comment = "Mpeg",
                                                                   .type = DEMUXER_TYPE_H264_ES,
                                                                   .open = demux_mpg_es_open<ES_H264>,
                                                                   .frames = video_frames::h264});
