// Vivo: blocks of text that describe the film, then H.263 pictures in pieces between blocks of sound.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"
#include "engine/demux/small_containers/vivo_headers.h"

namespace {

// Lists the blocks of a Vivo file as rows of a `packet_table`. `read_head` takes a block head
// apart, and `list_more` passes text on to the header parser, pictures to `list_picture`, and
// sound to a running count of bytes. That count is the clock of the film: it times the sound and
// holds pictures back until they are due. The tracks are added once a first row of their kind is
// listed, when the text before it has been parsed, and user options go before what the text says.
constexpr int NOT_SET = -1, LENGTH_FOLLOWS = 0x82, LONGEST_HEAD = 4, LONGEST_FIRST_TEXT = 1024, SOUND_ID = 1;
enum packet_kind { TEXT, PICTURE_PIECE, LAST_PICTURE_PIECE, SIREN_BLOCK, G723_BLOCK };

struct {
    int version = NOT_SET;
    std::string acodec;
    int abitrate = NOT_SET, samplerate = NOT_SET, bytesperblock = NOT_SET;
    int width = NOT_SET, height = NOT_SET, vformat = NOT_SET;
} options;

// What the user says, else what the file says, else what is usual.
int chosen(int option, int stated, int usual) {
    // Zero and negative values count as not given, so -1, 0 and 8000 give 8000.
    return option > 0 ? option : stated > 0 ? stated : usual;
}

struct vivo_packet_head {
    int kind, sequence, length, size;
};

std::optional<vivo_packet_head> read_head(byte_reader bytes) {
    // By kind; 0 means that a length byte follows in any case.
    constexpr int usual_lengths[] = {0, 128, 0, 40, 24};
    int first = bytes.u8();
    const bool has_length = first == LENGTH_FOLLOWS;
    if (has_length) first = bytes.u8();
    // The upper four bits are the kind, the lower four the sequence number: 0x13 is piece kind 1
    // of picture 3.
    vivo_packet_head head{.kind = first >> 4, .sequence = first & 15};
    // Other kinds keep a length of 0, and `list_more` stops at them.
    if (head.kind <= G723_BLOCK) {
        head.length = has_length || !usual_lengths[head.kind] ? bytes.u8() : usual_lengths[head.kind];
        // Long texts spread their length over two bytes: 0x83 0x05 is 128 * 3 + 5 = 389.
        if (head.kind == TEXT && head.length >= 0x80) head.length = 0x80 * (head.length - 0x80) + bytes.u8();
    }
    // The bytes used so far, at most 4: the length mark, the kind and two of length.
    head.size = int(bytes.position());
    return bytes.failed() ? std::nullopt : std::optional(head);
}

class vivo_demux_priv_t : public packet_table {
  public:
    explicit vivo_demux_priv_t(demuxer_t& demuxer) : packet_table(demuxer) { has_pieces_ = true; }
    bool add_picture();
    void add_sound();

  private:
    bool list_more() override;
    void list_picture(const vivo_packet_head& head, int64_t pos);
    // The option is a number and the text has a character, so 2 becomes '2'.
    char version() const { return options.version == NOT_SET ? text_.version : char('0' + options.version); }
    const vivo_sound_codec& sound_codec() const;
    int sound_rate() const { return chosen(options.abitrate, text_.bytes_per_second, sound_codec().bytes_per_second); }
    // A rate outside these bounds, or none, is taken as 15.
    double fps() const { return text_.fps >= 0.1 && text_.fps <= 1000 ? text_.fps : 15; }

    vivo_text_header text_;
    int open_sequence_ = NOT_SET;  // of the picture whose pieces are coming
    // Bytes of all sound listed so far; divided by `sound_rate()` it is the time reached.
    int64_t sound_bytes_ = 0;
    double picture_time_ = MP_NOPTS_VALUE;
};

const vivo_sound_codec& vivo_demux_priv_t::sound_codec() const {
    // A codec named by the user comes first, then the one in the text, then the usual one of the
    // version: the second entry for '2', the first for others.
    for (const vivo_sound_codec& codec : vivo_sound_codecs)
        if (equals_ignoring_case(options.acodec, codec.name)) return codec;
    return text_.sound ? *text_.sound : vivo_sound_codecs[version() == '2'];
}

// Pictures come at no fixed rate: each is due when the sound before it has been played.
void vivo_demux_priv_t::list_picture(const vivo_packet_head& head, int64_t pos) {
    constexpr double FASTEST_RATE = 30;  // of H.263
    const bool continues = head.sequence == open_sequence_;
    // The last piece closes a continued picture, so that a later one with the same four-bit number
    // starts afresh.
    open_sequence_ = continues && head.kind == LAST_PICTURE_PIECE ? NOT_SET : head.sequence;
    if (!continues) {
        // With sound the step is only the least distance between pictures, 1/30 s or less; without
        // it, the rate alone spaces them.
        const double step = 1 / (sound_bytes_ ? std::max(fps(), FASTEST_RATE) : fps());
        const double earliest = picture_time_ == MP_NOPTS_VALUE ? 0 : picture_time_ + step;
        // After 2000 bytes of sound at 800 a second, a picture that follows one at 2.4 s is due at
        // 2.5 s, as that is later than 2.433 s.
        picture_time_ = std::max(earliest, double(sound_bytes_) / sound_rate());
    }
    // Only the first piece has the picture header that tells.
    const bool is_key = !continues && is_h263_key_picture(peek(pos, size_t(head.length)).rest());
    add({.pos = pos,
         .size = head.length,
         .pts = picture_time_,
         .is_sound = false,
         .is_key = is_key,
         .continues = continues},
        1 / fps());
}

bool vivo_demux_priv_t::list_more() {
    const auto head = read_head(peek(unlisted_, LONGEST_HEAD));
    if (!head) return false;
    const int64_t pos = unlisted_ + head->size;
    if (head->kind == TEXT) {
        mp_msg(MSGT_DEMUX, MSGL_V, "vivo extra header: %d bytes\n", head->length);
        // Text may also come between pictures and sound, and then changes what the following rows
        // are timed by.
        text_.parse(demuxer_, peek(pos, size_t(head->length)).text(uint64_t(head->length)), pos);
    } else if (head->kind <= LAST_PICTURE_PIECE) {
        // These comparisons rely on the order of `packet_kind`.
        list_picture(*head, pos);
    } else if (head->kind <= G723_BLOCK) {
        const double rate = sound_rate();
        add({.pos = pos, .size = head->length, .pts = double(sound_bytes_) / rate, .is_sound = true},
            head->length / rate);
        // Counted after the row is added, so that its time is where the block begins.
        sound_bytes_ += head->length;
    } else {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "VIVO - unknown ID found: %02X at pos %lld contact author!\n",
               head->kind << 4 | head->sequence, static_cast<long long>(unlisted_));
        // The length of an unknown block can't be told, so the list ends here.
        return false;
    }
    unlisted_ = pos + head->length;
    return true;
}

bool vivo_demux_priv_t::add_picture() {
    const row* first = first_row(false);
    if (!first) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "VIVO: Missing video stream!? Contact the author, it may be a bug :(\n");
        return false;
    }
    const picture_size coded = read_h263_picture_size(peek(first->pos, size_t(first->size)).rest());
    // A `vformat` replaces both width and height of the options.
    const picture_size wanted =
        options.vformat == NOT_SET ? picture_size{options.width, options.height} : h263_format[options.vformat];
    const int width = std::min(chosen(wanted.width, text_.width, coded.width), MAX_PICTURE_SIDE);
    const int height = std::min(chosen(wanted.height, text_.height, coded.height), MAX_PICTURE_SIDE);
    // The version is the fourth character, so '2' makes "viv2".
    const uint32_t format = fourcc("viv\0") | uint32_t(uint8_t(version())) << 24;
    add_bitmap_header(add_only_video(demuxer_, format, width, height, fps()), 1, 24);
    mp_msg(MSGT_DEMUX, MSGL_V, "VIVO Video stream %d size: display: %dx%d, codec: %ux%u\n", demuxer_.video->id, width,
           height, width, height);
    // The length from the text, which spares `packet_table::start` from finding one.
    demuxer_.duration = text_.seconds;
    return true;
}

void vivo_demux_priv_t::add_sound() {
    // Missing sound is no failure: the film then opens with pictures alone.
    if (!first_row(true)) return mp_msg(MSGT_DEMUX, MSGL_ERR, "VIVO: No audio stream found -> no sound.\n");
    const vivo_sound_codec& codec = sound_codec();
    const int samplerate = chosen(options.samplerate, text_.samplerate, codec.samplerate);
    sh_audio_t& sh = add_only_audio(demuxer_, codec.format, samplerate, 1, codec.bits, SOUND_ID);
    sh.av_codec = codec.av_codec;
    // Replaces the rate of unpacked samples by that of the coded bytes, the same one the rows are
    // timed with.
    sh.wf->nAvgBytesPerSec = uint32_t(sound_rate());
    sh.wf->nBlockAlign = uint16_t(chosen(options.bytesperblock, text_.block_size, codec.block_size));
}

int vivo_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for VIVO\n");
    byte_window window(demuxer.stream);
    const int64_t start = window.tell();
    const auto head = read_head(byte_reader(window.peek(LONGEST_HEAD)));
    // The first block has to be text of at most 1024 bytes, which keeps the read below short.
    if (!head || head->kind != TEXT || head->length > LONGEST_FIRST_TEXT) return 0;
    mp_msg(MSGT_DEMUX, MSGL_V, "header block 1 size: %d\n", head->length);
    window.skip(head->size);
    const std::string text = window.read(size_t(head->length)).text(uint64_t(head->length));
    // The stream goes back only on a match, so that opening lists from the first block again.
    return trimmed(text).starts_with("Version:Vivo/") && stream_seek(demuxer.stream, start) ? DEMUXER_TYPE_VIVO : 0;
}

demuxer_t* demux_open_vivo(demuxer_t& demuxer) {
    auto vivo = std::make_unique<vivo_demux_priv_t>(demuxer);
    // Pictures come first, as a file without them is refused; the table then passes to the
    // demuxer.
    if (!vivo->add_picture()) return nullptr;
    vivo->add_sound();
    return packet_table::start(std::move(vivo));
}

}  // namespace

// The range of `vformat` ends at the last entry of `h263_format`, so it can be used as an index.
const m_option_t vivoopts_conf[] = {
    {"version", &options.version, &m_type_int, M_OPT_RANGE, NOT_SET, 9},
    {"acodec", &options.acodec, &m_type_string},
    {"abitrate", &options.abitrate, &m_type_int},
    {"samplerate", &options.samplerate, &m_type_int},
    {"bytesperblock", &options.bytesperblock, &m_type_int},
    {"width", &options.width, &m_type_int},
    {"height", &options.height, &m_type_int},
    {"vformat", &options.vformat, &m_type_int, M_OPT_RANGE, NOT_SET, std::size(h263_format) - 1},
    {nullptr, nullptr, nullptr},
};

// Pictures come at no fixed rate, so each lasts until the next.
extern const demuxer_desc_t demuxer_desc_vivo = {
    .info = "Vivo demuxer",
    .name = "vivo",
    .shortdesc = "VIVO",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_VIVO,
    .safe_check = 0,
    .check_file = vivo_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_vivo,
    .seek = packet_table_seek,
    .control = control_timed_packets,
    .lengths = frame_lengths::until_next,
};
