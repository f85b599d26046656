// FILM (CPK): a description, a table of all chunks, and their data.
#include <cstring>
#include <utility>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

constexpr int CINEPAK_HEAD_SIZE = 10, ADX_SOUND = 2;

struct film_description {
    uint32_t format = 0, height = 0, width = 0;
    int channels = 1, bits = 8, compression = 0, rate = 22050;  // all that the early variant has
};

// Takes out the bytes that this container puts behind a frame's head.
void repack_cinepak(demux_packet_t& packet, int extra) {
    if (packet.len < CINEPAK_HEAD_SIZE + extra) return;
    const int size = packet.len - extra;
    uint8_t* body = packet.buffer + CINEPAK_HEAD_SIZE;
    memmove(body, body + extra, size_t(size - CINEPAK_HEAD_SIZE));
    for (int i = 0; i < 3; i++) packet.buffer[3 - i] = uint8_t(size >> 8 * i);
    resize_demux_packet(packet, size);
}

// From signed big-endian samples, one channel after the other, to those of a WAV file.
template <class Sample>
void repack_sound(demux_packet_t& packet, size_t channels) {
    const size_t count = size_t(packet.len) / sizeof(Sample) / channels;
    auto* samples = reinterpret_cast<Sample*>(packet.buffer);
    const std::vector<Sample> planes(samples, samples + count * channels);
    const auto interleave = [samples, count, planes = planes.data()](auto width) {
        for (size_t i = 0; i < count; i++) {
            for (size_t channel = 0; channel < width; channel++) {
                const Sample sample = planes[channel * count + i];
                samples[i * width + channel] = Sample(sizeof(Sample) == 1 ? sample ^ 0x80 : sample << 8 | sample >> 8);
            }
        }
    };
    // With a count that the compiler knows, it takes many samples at once.
    if (channels == 1) return interleave(std::integral_constant<size_t, 1>());
    if (channels == 2) return interleave(std::integral_constant<size_t, 2>());
    interleave(channels);
}

class film_demux_state_t : public packet_table {
  public:
    using packet_table::packet_table;
    bool read_header(byte_reader header);

  private:
    bool read_description(byte_reader body);
    void read_table(byte_reader& body);
    void repack(const row& chunk, demux_packet_t& packet) override {
        if (chunk.is_sound)
            (film_.bits == 8 ? repack_sound<uint8_t> : repack_sound<uint16_t>)(packet, size_t(film_.channels));
        else if (film_.format == fourcc("cvid"))
            repack_cinepak(packet, is_early_ ? 6 : 2);
    }

    bool is_early_ = false;
    film_description film_;
};

bool film_demux_state_t::read_description(byte_reader body) {
    mp_msg(MSGT_DECVIDEO, MSGL_V, "parsing FDSC chunk\n");
    film_ = {.format = body.le32(), .height = body.be32(), .width = body.be32()};
    if (!is_early_) {
        body.skip(1);
        film_.channels = body.u8();
        film_.bits = body.u8();
        film_.compression = body.u8();
        film_.rate = body.be16();
    }
    const bool is_plain = film_.compression != ADX_SOUND && (film_.bits == 8 || film_.bits == 16) && film_.rate;
    if (((film_.format && film_.format != fourcc("cvid")) || (film_.channels && !is_plain)) &&
        demux_decline(demuxer_, "a codec that it doesn't know"))
        return false;
    if (film_.format && std::max(film_.width, film_.height) <= MAX_PICTURE_SIDE) {
        add_only_video(demuxer_, film_.format, int(film_.width), int(film_.height), 0);
        mp_msg(MSGT_DECVIDEO, MSGL_V, "  FILM video: %u x %u\n", film_.width, film_.height);
    }
    if (film_.channels && is_plain) {
        add_only_audio(demuxer_, 1, film_.rate, film_.channels, film_.bits);
        mp_msg(MSGT_DECVIDEO, MSGL_V, "  FILM audio: %d channels, %d bits, %d Hz\n", film_.channels, film_.bits,
               film_.rate);
    }
    return true;
}

void film_demux_state_t::read_table(byte_reader& body) {
    mp_msg(MSGT_DECVIDEO, MSGL_V, "parsing STAB chunk\n");
    const uint32_t stated_rate = body.be32(), promised = body.be32();
    mp_msg(MSGT_DECVIDEO, MSGL_V, "  STAB chunk contains %u chunks\n", promised);
    const double rate = stated_rate ? stated_rate : 25;
    double sound_time = 0, picture_time = 0;
    int pictures = 0;
    for (size_t left = body.capped_count(promised, 16); left; left--) {
        const int64_t pos = demuxer_.movi_start + body.be32(), size = body.be32();
        const uint32_t time = body.be32(), ticks = body.be32();
        if (time != UINT32_MAX) {
            picture_time = (time & INT32_MAX) / rate;
            pictures++;
            add({.pos = pos, .size = size, .pts = picture_time, .is_sound = false, .is_key = !(time >> 31)},
                ticks / rate);
        } else if (const sh_audio_t* sh = demuxer_.a_streams[0]) {
            const double seconds = double(size) / sh->wf->nAvgBytesPerSec;
            add({.pos = pos, .size = size, .pts = sound_time, .is_sound = true}, seconds);
            sound_time += seconds;
        }
    }
    demuxer_.duration = end_time_;
    // The stated rate is that of a clock, which may tick many times for each picture.
    if (sh_video_t* sh = demuxer_.v_streams[0]) {
        sh->fps = float(pictures > 1 && picture_time > 0 ? (pictures - 1) / picture_time : rate);
        sh->frametime = 1 / sh->fps;
    }
}

bool film_demux_state_t::read_header(byte_reader header) {
    const std::string version = header.text(4);
    mp_msg(MSGT_DEMUX, MSGL_HINT, "FILM version %.4s\n", version.c_str());
    is_early_ = version.empty();
    header.skip(4);
    for (bool is_described = false; header.left();) {
        const uint32_t tag = header.le32(), size = header.be32();
        if (tag == fourcc("FDSC") && !std::exchange(is_described, true)) {
            if (!read_description(header.sub(uint64_t(size) - 8))) return false;
        } else if (tag == fourcc("STAB")) {
            read_table(header);  // its size isn't always right, and nothing follows it
            return true;
        } else {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "Unrecognized FILM header chunk: %08X\n", tag);
            break;
        }
    }
    return false;
}

int film_check_file(demuxer_t& demuxer) {
    return stream_read_dword_le(demuxer.stream) == fourcc("FILM") ? DEMUXER_TYPE_FILM : 0;
}

demuxer_t* demux_open_film(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    stream_seek(stream, 0);
    if (stream_read_dword_le(stream) != fourcc("FILM")) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Not a FILM file\n");
        return nullptr;
    }
    demuxer.movi_start = stream_read_dword(stream);
    const auto header = read_block(stream, uint64_t(demuxer.movi_start - 8), 16 << 20);
    auto film = std::make_unique<film_demux_state_t>(demuxer);
    return header && film->read_header(byte_reader(*header)) ? packet_table::start(std::move(film)) : nullptr;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_film = {
    .info = "FILM/CPK demuxer for Sega Saturn CD-ROM games",
    .name = "film",
    .shortdesc = "FILM",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_FILM,
    .safe_check = 0,
    .check_file = film_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_film,
    .seek = packet_table_seek,
    .control = control_timed_packets,
    .lengths = frame_lengths::until_next,
};
