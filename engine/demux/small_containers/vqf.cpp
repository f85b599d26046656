// TwinVQ (VQF): coding parameters and tags, then frames that all have the same number of bits.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

constexpr int VERSION_SIZE = 8, PARAMETERS_SIZE = 12, LARGEST_CHUNK = 1 << 20;

constexpr std::pair<uint32_t, const char*> info_keys[] = {
    {fourcc("NAME"), "Title"}, {fourcc("AUTH"), "Author"}, {fourcc("COMT"), "Comment"}, {fourcc("(c) "), "Copyright"},
    {fourcc("ALBM"), "Album"}, {fourcc("YEAR"), "Date"},   {fourcc("TRAC"), "Track"},   {fourcc("ENCD"), "Encoder"},
};

// The rate code is in kilohertz and the bit rate is for one channel: 44 and 40 mean 44100 Hz with
// 2048 samples in each frame.
constexpr struct {
    uint32_t rate_code, channel_kilobits;
    int samplerate, frame_samples;
} modes[] = {
    {8, 8, 8000, 512},     {11, 8, 11025, 512},  {11, 10, 11025, 512},  {16, 16, 16000, 1024}, {22, 20, 22050, 1024},
    {22, 24, 22050, 1024}, {22, 32, 22050, 512}, {44, 40, 44100, 2048}, {44, 48, 44100, 2048},
};

// Every position and time comes from `frame`, the number of the next frame to send, so no index is
// needed. A `frame_bits` of zero means that no parameters have been taken yet.
struct vqf_priv {
    byte_window window;
    int64_t frame_bits = 0, frame = 0;
    double frame_seconds = 0;
};

void read_tags(demuxer_t& demuxer, byte_reader chunks) {
    while (const auto chunk = next_chunk(chunks, chunk_layout::plain)) {
        const std::string text = byte_reader(chunk->body).text(chunk->body.left());
        const auto known = std::ranges::find(info_keys, chunk->id, &std::pair<uint32_t, const char*>::first);
        if (known != std::end(info_keys))
            demux_info_add(&demuxer, known->second, text);
        else if (chunk->id != fourcc("DSIZ") && chunk->id != fourcc("FILE"))
            mp_msg(MSGT_DEMUX, MSGL_V, "Unhandled subchunk '%.4s'='%s'\n", reinterpret_cast<const char*>(&chunk->id),
                   text.c_str());
    }
}

// False for a mode that the codec doesn't have.
bool add_sound(demuxer_t& demuxer, vqf_priv& priv, std::span<const uint8_t> parameters) {
    byte_reader fields(parameters);
    const uint32_t channel_mode = fields.be32(), kilobits = fields.be32(), rate_code = fields.be32();
    for (const auto& mode : modes) {
        // With channel mode 1 the total is halved: 80 kilobits are 40 for a channel. The test for
        // modes above 1 stands first, so the shift is by 0 or 1.
        if (channel_mode > 1 || mode.rate_code != rate_code || mode.channel_kilobits != kilobits >> channel_mode)
            continue;
        sh_audio_t& sh = add_only_audio(demuxer, fourcc("TWI2"), mode.samplerate, int(channel_mode) + 1, 16);
        sh.codecdata.assign(parameters.begin(), parameters.end());
        sh.wf->nAvgBytesPerSec = sh.i_bps = int(kilobits) * 125;
        sh.wf->nBlockAlign = 0;
        // Rounded down to whole bits: 80 kilobits at 44100 Hz make 80000 * 2048 / 44100 = 3715.
        // The least that the table allows is 371, so a known mode leaves no zero to divide by.
        priv.frame_bits = int64_t(kilobits) * 1000 * mode.frame_samples / mode.samplerate;
        priv.frame_seconds = double(mode.frame_samples) / mode.samplerate;
        return true;
    }
    return false;
}

int demux_probe_vqf(demuxer_t& demuxer) {
    return stream_read_dword_le(demuxer.stream) == fourcc("TWIN") ? DEMUXER_TYPE_VQF : 0;
}

demuxer_t* demux_open_vqf(demuxer_t& demuxer) {
    auto& priv = demuxer.priv.make<vqf_priv>(vqf_priv{byte_window(demuxer.stream)});
    byte_window& window = priv.window;
    window.skip(VERSION_SIZE);
    for (;;) {
        byte_reader head = window.read(8);
        // The size comes before the id and counts both, hence the eight taken off below.
        const uint32_t size = head.be32(), id = head.le32();
        // Tested before the size, because what stands in the size's place here is the end of the
        // tags.
        if (id == fourcc("DATA")) break;
        if (head.failed() || size < 8) return nullptr;
        if (id == fourcc("COMM") && size <= LARGEST_CHUNK && !priv.frame_bits) {
            // "DATA" has no size of its own: the four bytes before it are the last of the tags.
            const auto bytes = window.peek(size - 4);
            byte_reader body(bytes.first(std::min<size_t>(bytes.size(), size - 4)));
            // The body opens with the length of the parameter record; what follows that record is
            // left for read_tags.
            if (!add_sound(demuxer, priv, body.sub(body.be32()).bytes(PARAMETERS_SIZE))) return nullptr;
            read_tags(demuxer, body);
        } else {
            mp_msg(MSGT_DEMUX, MSGL_V, "Unhandled chunk '%.4s' %u bytes\n", reinterpret_cast<const char*>(&id),
                   size - 8);
        }
        // After "COMM" this stops four bytes short of the tags' end: with a size of 100, the body
        // is 96 bytes but 92 are skipped, and the next head is made of the last four and "DATA".
        window.skip(size - 8);
    }
    if (!priv.frame_bits) return nullptr;
    demuxer.movi_start = window.tell();
    // An end that lies before the start counts as no data and gives a duration of zero.
    const int64_t size = std::max<int64_t>(demuxer.movi_end - demuxer.movi_start, 0);
    mp_msg(MSGT_DEMUX, MSGL_V, "Found data at %llX size %llu\n", static_cast<unsigned long long>(demuxer.movi_start),
           static_cast<unsigned long long>(size));
    demuxer.start_time = 0;
    // The division of whole numbers drops a cut last frame.
    demuxer.duration = double(size * 8 / priv.frame_bits) * priv.frame_seconds;
    demuxer.seekable = is_seekable_file(demuxer.stream);
    return &demuxer;
}

// Frames begin in the middle of a byte. The decoder wants each with the last byte of the one before, and in front the
// number of that byte's bits to pass over.
int demux_vqf_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<vqf_priv>();
    const int64_t first_bit = priv.frame * priv.frame_bits;
    // `shared` is the byte with the last bit of the frame before. With frames of 3715 bits, frame
    // 1 begins in byte 464, of which 3 bits are passed over, and 465 bytes are copied. Frame 0 has
    // `shared` at -1, the byte before the data, and passes over all 8 bits.
    const int64_t shared = (first_bit + 7) / 8 - 1, size = (first_bit + priv.frame_bits + 7) / 8 - shared;
    priv.window.seek(demuxer.filepos = demuxer.movi_start + shared);
    const auto bytes = priv.window.peek(size_t(size));
    demux_packet_ptr packet = demuxer.audio->sh && int64_t(bytes.size()) >= size ? new_demux_packet(size + 1) : nullptr;
    if (!packet) return 0;
    packet->buffer[0] = uint8_t(first_bit - shared * 8);
    std::copy_n(bytes.data(), size, packet->buffer + 1);
    packet->pts = double(priv.frame++) * priv.frame_seconds;
    packet->pos = demuxer.filepos;
    packet->flags = DP_FLAG_KEY;
    ds_add_packet(demuxer.audio, std::move(packet));
    return 1;
}

void demux_seek_vqf(demuxer_t& demuxer, float x, float, int flags) {
    constexpr int PREROLL = 2;  // frames that the decoder needs before its sound is right
    auto& priv = demuxer.priv.get<vqf_priv>();
    const double target = seek_target(demuxer, x, flags, double(priv.frame) * priv.frame_seconds);
    // Moves nothing in the stream: the next fill works out its place from `frame`. With 2048
    // samples at 44100 Hz, 10 seconds falls in frame 215, and the preroll makes it 213. The upper
    // bound keeps the conversion and the later product of bits in range.
    priv.frame = int64_t(std::clamp(target / priv.frame_seconds - PREROLL, 0.0, 1e9));
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_vqf = {
    .info = "TwinVQ demuxer",
    .name = "vqf",
    .shortdesc = "VQF",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_VQF,
    .safe_check = 1,
    .check_file = demux_probe_vqf,
    .fill_buffer = demux_vqf_fill_buffer,
    .open = demux_open_vqf,
    .seek = demux_seek_vqf,
    .control = control_timed_packets,
};
