// OGM: streams with the codecs of AVI files, and text.
#include <algorithm>
#include <cstdlib>

#include "engine/base/mp_msg.h"
#include "engine/demux/ogg/stream_format.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff.h"
#include "engine/demux/riff/riff_tracks.h"

namespace {

constexpr double TIME_UNITS = 1e7;  // in a second
// The marker byte, 44 bytes common to the kinds of stream, and 8 more that video and sound each
// use in their own way.
constexpr size_t OGM_HEADER_SIZE = 53;
constexpr uint16_t AAC_TAG = 0xFF;
constexpr uint32_t DIRECTSHOW_VIDEO = 0x05589F80, DIRECTSHOW_AUDIO = 0x05589F81;

// Units are tenths of a microsecond: 400000 make 25 per second. A unit of 0, or one beyond 31
// bits, gives `unknown`.
double rate_by_unit(uint64_t time_unit, double unknown) {
    return time_unit && time_unit <= INT32_MAX ? TIME_UNITS / double(time_unit) : unknown;
}

void describe_video(ogg_stream_format& format, uint32_t codec, uint64_t time_unit, uint32_t width, uint32_t height,
                    uint16_t bits) {
    format.mapping = ogg_mapping::ogm;
    format.rate = rate_by_unit(time_unit, 25);
    sh_video_t& sh = format.video.emplace();
    sh.format = codec;
    sh.av_codec = mp_tag2codec_id(codec, false);
    sh.fps = float(format.rate);
    // fps can't be 0 here: the largest unit that rate_by_unit accepts still gives about 0.0047.
    sh.frametime = 1 / sh.fps;
    sh.disp_w = uint16_t(width);
    sh.disp_h = uint16_t(height);
    // Has to come before biSizeImage, which is reckoned from it.
    if (!bits) bits = 24;
    sh.bih.make() = {.biSize = sizeof(BITMAPINFOHEADER),
                     .biWidth = sh.disp_w,
                     .biHeight = sh.disp_h,
                     .biPlanes = 1,
                     .biBitCount = bits,
                     .biCompression = codec,
                     .biSizeImage = bits / 8 * width * height};
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_video_header(sh.bih, MSGL_V);
}

void describe_audio(ogg_stream_format& format, std::span<const uint8_t> wave_format) {
    // Granules of sound are samples, hence the rate. If the record states 0, the rate is 0 too and
    // take_page gives no times.
    format.mapping = ogg_mapping::ogm;
    sh_audio_t& sh = format.audio.emplace();
    read_wave_format(byte_reader(wave_format), sh);
    // Rounded up to whole bytes: 12 bits take 2.
    sh.samplesize = (sh.wf->wBitsPerSample + 7) / 8;
    format.rate = sh.wf->nSamplesPerSec;
}

// Nothing unless the packet is a header of DirectShow.
std::optional<uint32_t> directshow_type(std::span<const uint8_t> packet) {
    constexpr std::string_view MARK = "Direct Show Samples embedded in Ogg";
    // The mark stands behind the marker byte. 142 bytes hold the type at 96 and also the 18 of a
    // WAVEFORMATEX at 124, which describe_audio is going to read.
    if (packet.size() < 142 || memcmp(packet.data() + 1, MARK.data(), MARK.size())) return {};
    return byte_reader(packet.subspan(96)).le32();
}

}  // namespace

// False only means that the packet is no OGM header, so that another kind may be tried. A header
// of unknown type gives true and leaves `format` as it was.
bool read_ogm_header(ogg_stream_format& format, std::span<const uint8_t> packet, int index) {
    byte_reader header(packet);
    // Reading the marker also moves `header` past it. The fields below are read in the order in
    // which they are stored, so none may be left out or moved.
    if (packet.size() < OGM_HEADER_SIZE || (header.u8() & 7) != 1) return false;
    const std::string type = header.text(8);
    // Kept apart because its meaning hangs on the type: a codec tag for video, hexadecimal digits
    // for sound.
    byte_reader subtype = header.sub(4);
    const uint32_t stated_size = header.le32();
    const uint64_t time_unit = header.le64(), samples_per_unit = header.le64();
    header.skip(8);  // default length, buffer size
    const uint16_t bits = header.le16();
    header.skip(2);

    if (type.starts_with("video")) {
        const uint32_t width = header.le32(), height = header.le32();
        describe_video(format, subtype.le32(), time_unit, width, height, bits);
    } else if (type.starts_with("audio")) {
        // The text "0055" becomes tag 0x55. Text that doesn't begin with a hexadecimal digit
        // becomes 0.
        WAVEFORMATEX wave{.wFormatTag = uint16_t(strtol(subtype.text(4).c_str(), nullptr, 16)),
                          .nSamplesPerSec = uint32_t(samples_per_unit),
                          .wBitsPerSample = bits};
        wave.nChannels = header.le16();
        wave.nBlockAlign = header.le16();
        wave.nAvgBytesPerSec = header.le32();
        // The stated size leaves out the marker byte: 54 means 52 bytes of header and 2 of codec
        // data. Signed, so that a size below 52 is clamped to 0 and doesn't wrap round to a huge
        // one.
        const int64_t stated_extra = int64_t(stated_size) - int64_t(OGM_HEADER_SIZE - 1);
        auto extra = header.bytes(std::clamp<int64_t>(stated_extra, 0, std::min<int64_t>(header.left(), UINT16_MAX)));
        // Before cbSize is set, so that the record states what it really holds.
        if (wave.wFormatTag == AAC_TAG && extra.size() >= 4) extra = extra.subspan(4);
        wave.cbSize = uint16_t(extra.size());
        // Put together as a stored record, so that describe_audio serves both this header and
        // DirectShow's, which contains one.
        std::vector<uint8_t> record(sizeof wave + extra.size());
        memcpy(record.data(), &wave, sizeof wave);
        std::ranges::copy(extra, record.begin() + sizeof wave);
        describe_audio(format, record);
    } else if (type.starts_with("text")) {
        format.mapping = ogg_mapping::ogm;
        format.is_text = true;
        // Granules of text are then milliseconds if the unit is unusable.
        format.rate = rate_by_unit(time_unit, 1000);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Ogg stream %d has a header marker but is of an unknown type\n", index);
    }
    return true;
}

// As in read_ogm_header, true means that the packet was a header of this kind, even if nothing
// could be made of it. A video header of less than 184 bytes ends in the warning too.
bool read_directshow_header(ogg_stream_format& format, std::span<const uint8_t> packet, int index) {
    const auto type = directshow_type(packet);
    if (!type) return false;
    const auto at = [&](size_t offset) { return byte_reader(packet.subspan(offset)); };
    if (type == DIRECTSHOW_VIDEO && packet.size() >= 184)
        describe_video(format, at(68).le32(), at(164).le64(), at(176).le32(), at(180).le32(), at(182).le16());
    else if (type == DIRECTSHOW_AUDIO)
        describe_audio(format, packet.subspan(124));
    else
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Ogg stream %d contains an old header but the header type is unknown\n", index);
    return true;
}

bool is_directshow_sound(std::span<const uint8_t> packet) {
    // A packet without the mark gives an empty optional, which equals no number.
    return directshow_type(packet) == DIRECTSHOW_AUDIO;
}

ogm_packet split_ogm_packet(std::span<const uint8_t> packet) {
    byte_reader bytes(packet);
    const int flags = bytes.u8();
    // The number of length bytes is split up: its low two bits are the top bits of the flags, its
    // third is bit 1. Flags 0x48 mean one byte and a key frame, 0x82 mean six bytes.
    const uint64_t length = bytes.le(size_t(flags >> 6 | (flags & 2) << 1));
    // The payload is what is left once the length has been read.
    return {bytes.rest(), std::min<uint64_t>(length, INT32_MAX), bool(flags & 8)};
}
