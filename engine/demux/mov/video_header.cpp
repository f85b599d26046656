// The description of a picture track as our header.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/mov/esds.h"
#include "engine/demux/mov/mov.h"
#include "engine/demux/mov/palette.h"
#include "engine/demux/riff/codec_tags.h"

namespace mov {

namespace {

// Turns the sample description of a picture track into an sh_video_t. gen_sh_video first checks
// that the fixed part is complete, because the offsets below, which count from behind the entry's
// size and code, are then used unchecked. It takes the size from the description before it reads
// the extension atoms, since the pixel aspect among them is computed with that size.
// read_extensions returns a view of the decoder's setup, which ends up behind the bitmap header;
// if there is none, a palette can take its place. What an extension says about aspect or format
// replaces what was set earlier.
enum description_offset { SIZE = 24, COMPRESSOR = 42, DEPTH = 74, COLOUR_TABLE = 76, EXTENSIONS = 78 };

// Object types of an MPEG-4 stream descriptor that are really other codecs, as ranges with both
// ends included. A type that isn't listed leaves the format as it was.
constexpr struct {
    int first, last;
    uint32_t format;
} object_types[] = {{0x60, 0x65, fourcc("mpg2")},
                    {0x6A, 0x6A, fourcc("mpg1")},
                    {0x6C, 0x6C, fourcc("jpeg")},
                    {0x6D, 0x6D, fourcc("png ")}};

constexpr struct {
    uint32_t id;
    const char* name;
} unsupported_atoms[] = {{fourcc("fiel"), "Field-Handling"},
                         {fourcc("gama"), "Gamma-Correction"},
                         {fourcc("mjht"), "MJPEG-Huffman"},
                         {fourcc("mjqt"), "MJPEG-Quantization"}};

// QuickTime's own record, in the byte order of the machine.
std::vector<uint8_t> image_description(const mov_track_t& track) {
    // Offsets and sizes of the numbers, counted as in desc_data. The last one ends at byte 78, so
    // the description must be at least that long.
    constexpr struct {
        int offset, size;
    } numbers[] = {{8, 2},  {10, 2}, {12, 4}, {16, 4}, {20, 4}, {24, 2}, {26, 2},
                   {28, 4}, {32, 4}, {36, 4}, {40, 2}, {74, 2}, {76, 2}};
    std::vector<uint8_t> record(8 + track.desc_data.size());
    const uint32_t head[] = {uint32_t(record.size()), track.fourcc};
    memcpy(record.data(), head, sizeof head);
    // The first 8 bytes of the description aren't copied; in the record their places, 8 to 15,
    // stay zero.
    std::ranges::copy(track.desc_data.subspan(8), record.begin() + 16);
    // Turns each number around in place: a width of 640 is stored as 02 80 and becomes 80 02.
    for (const auto [offset, size] : numbers) std::reverse(&record[8 + offset], &record[8 + offset] + size);
    return record;
}

// Writes to the log and does nothing else. It reads from a copy, so the caller can still take the
// whole record as setup.
void list_avc_record(byte_reader bytes) {
    const int version = bytes.u8(), profile = bytes.u8(), compatible = bytes.u8(), level = bytes.u8(), nal = bytes.u8();
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: avcC version: %d\n", version);
    if (version != 1) mp_msg(MSGT_DEMUX, MSGL_ERR, "MOV: unknown avcC version (%d). Expexct problems.\n", version);
    mp_msg(MSGT_DEMUX, MSGL_V,
           "MOV: avcC profile: %d\nMOV: avcC profile compatibility: %d\nMOV: avcC level: %d\n"
           "MOV: avcC nal length size: %d\n",
           profile, compatible, level, (nal & 3) + 1);
    for (const bool sequence : {true, false}) {
        // The upper three bits of the first count are reserved: 0xE1 means one sequence set. The
        // count of picture sets uses the whole byte.
        const int count = bytes.u8() & (sequence ? 0x1F : 0xFF);
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: avcC number of %s param sets: %d\n", sequence ? "sequence" : "picture", count);
        // The count may promise more sets than there are bytes, so the loop also ends when the
        // record does.
        for (int i = 0; i < count && bytes.left(); i++) {
            const size_t length = bytes.bytes(bytes.be16()).size();
            mp_msg(MSGT_DEMUX, MSGL_V, "MOV: avcC %s %d have length %zu\n", sequence ? "sps" : "pps", i, length);
        }
    }
}

// An id of zero, as in the terminator that can close a QuickTime list, passes without a message.
void report_other_atom(uint32_t id, byte_reader body, int size) {
    const auto unsupported = std::ranges::find_if(unsupported_atoms, [&](const auto& row) { return row.id == id; });
    if (unsupported != std::end(unsupported_atoms)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found unsupported %s movie atom (%d)!\n", unsupported->name, size);
    } else if (id == fourcc("d263")) {
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found H.263 decoder atom d263 (%d)!\n", size);
        const std::string vendor = body.text(4);
        const int level = body.u8(), profile = body.u8();
        if (!body.failed())
            mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Vendor: %s H.263 level: %d H.263 profile: %d \n", vendor.c_str(), level,
                   profile);
    } else if (id) {
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found unknown movie atom %s (%d)!\n", code_text(id).c_str(), size);
    }
}

void read_colours(sh_video_t& sh, byte_reader body) {
    const uint32_t kind = body.le32();
    // Other kinds, such as an embedded ICC profile, don't carry the numeric codes that are read
    // below.
    if (kind != fourcc("nclx") && kind != fourcc("nclc")) return;
    body.skip(2);  // primaries
    // Codes beyond those FFmpeg knows are dropped, and the header keeps its value. The order of
    // the reads matters, as curve and matrix follow each other in the atom.
    if (const int curve = body.be16(); !body.failed() && curve < AVCOL_TRC_NB) sh.color_curve = curve;
    if (const int matrix = body.be16(); !body.failed() && matrix < AVCOL_SPC_NB) sh.color_space = matrix;
    // Only nclx has this last byte; its top bit stands for full range.
    if (kind == fourcc("nclx")) sh.color_range = body.u8() & 0x80 ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
}

// Gives what the decoder wants behind the bitmap header.
byte_span read_extensions(sh_video_t& sh, mov_track_t& track) {
    byte_span setup;
    byte_reader atoms(track.desc_data.subspan(EXTENSIONS));
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        byte_reader& body = atom->body;
        // The 8 bytes of the atom's own head are added for the messages. It is taken before a case
        // below moves the reader.
        const int size = int(body.left()) + 8;
        switch (atom->id) {
            case fourcc("avcC"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: AVC decoder configuration record atom (%d)!\n", size);
                if (body.left()) list_avc_record(body);
                [[fallthrough]];
            case fourcc("hvcC"):
            case fourcc("av1C"):
            case fourcc("glbl"):
                // A view into the description, not a copy. If several such atoms occur, the last
                // one counts.
                setup = body.rest();
                break;
            case fourcc("esds"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found MPEG4 movie Elementary Stream Descriptor atom (%d)!\n", size);
                if (const auto esds = mp4_parse_esds(body)) {
                    for (const auto& row : object_types)
                        if (esds->objectTypeId >= row.first && esds->objectTypeId <= row.last) sh.format = row.format;
                    // This setup goes to the track and not into the return value, so it isn't put
                    // behind the bitmap header.
                    track.stream_header.assign(esds->decoderConfig.begin(), esds->decoderConfig.end());
                }
                break;
            case fourcc("pasp"):
                // The shape of a pixel times that of the picture: 64:45 at 720x576 gives 46080 /
                // 25920, about 1.78. Zeros leave the aspect from read_geometry in place.
                if (const double wide = body.be32(), high = body.be32(); wide && high && sh.disp_h)
                    sh.aspect = float(wide * sh.disp_w / (high * sh.disp_h));
                break;
            case fourcc("colr"):
                read_colours(sh, body);
                break;
            case fourcc("fiel"):
                // The order of fields has a meaning only if there are two of them. The atom is
                // still reported below.
                if (body.u8() == 2) sh.field_order = first_field_of(body.u8());
                [[fallthrough]];
            default:
                report_other_atom(atom->id, body, size);
        }
    }
    return setup;
}

void read_geometry(sh_video_t& sh, const mov_track_t& track) {
    byte_reader size(track.desc_data.subspan(SIZE));
    sh.disp_w = size.be16();
    sh.disp_h = size.be16();
    // Without a size of its own the picture gets that of the track header. Otherwise a differing
    // width there means that the picture is to be stretched: 720x576 shown at 1024x576 gets an
    // aspect of about 1.78.
    if (!sh.disp_w && !sh.disp_h) {
        sh.disp_w = track.display_width;
        sh.disp_h = track.display_height;
    } else if (sh.disp_w != track.display_width && track.display_height) {
        sh.aspect = float(track.display_width) / float(track.display_height);
    }
    set_orientation(sh, track.matrix);
}

}  // namespace

bool gen_sh_video(sh_video_t& sh, mov_track_t& track) {
    const byte_span description = track.desc_data;
    sh.format = track.fourcc;
    if (description.size() < EXTENSIONS) {
        mp_msg(MSGT_DEMUXER, MSGL_WARN, "MOV: Invalid (%zu bytes instead of >= 78) video trak desc\n",
               description.size());
        return false;
    }
    int depth = byte_reader(description.subspan(DEPTH)).be16();
    if (track.fourcc == fourcc("raw ")) {
        // Only at this depth are QuickTime's pixels those of our own format; FFmpeg knows the others by the code.
        if (depth == 24) sh.format = 0x52474200 | depth;
        sh.av_codec = AV_CODEC_ID_RAWVIDEO;
    }
    sh.ImageDesc = image_description(track);
    read_geometry(sh, track);
    byte_span extra = read_extensions(sh, track);
    // The duration of the first sample stands for all: 30000 / 1001 gives 29.97. The lower limit
    // of 1 and the fallback of 25 keep both divisions, here and in the next line, from a zero.
    sh.fps = track.timescale ? float(track.timescale) / float(std::max(track.first_duration(), 1u)) : 25;
    sh.frametime = 1 / sh.fps;

    if (depth > 40) mp_msg(MSGT_DEMUX, MSGL_INFO, "*** depth = 0x%X\n", depth);
    // QuickTime adds 32 to the depth of grey pictures: 40 means 8 bits of grey, and the mask
    // brings the 8 back. This has to precede the test for a palette.
    const bool grey = depth > 32;
    if (grey) depth &= 0x1F;
    // Declared out here because extra becomes a view of it, and is read until the copy behind the
    // header is done.
    std::vector<uint8_t> palette;
    if (extra.empty() && (depth == 2 || depth == 4 || depth == 8))
        extra = palette = read_palette(byte_reader(description.subspan(COLOUR_TABLE)), depth, grey, track.fourcc);

    BITMAPINFOHEADER& bih = sh.bih.make(extra.size());
    // The size includes the extra bytes, which is how a reader of the header learns of them.
    bih.biSize = uint32_t(sizeof bih + extra.size());
    bih.biWidth = sh.disp_w;
    bih.biHeight = sh.disp_h;
    bih.biBitCount = uint16_t(depth);
    // This is the code of the file, while sh.format may have been changed for raw video or by a
    // stream descriptor.
    bih.biCompression = track.fourcc;
    bih.biSizeImage = uint32_t(sh.disp_w) * uint32_t(sh.disp_h);
    std::ranges::copy(extra, sh.bih.extra());

    mp_msg(MSGT_DEMUX, MSGL_V, "Image size: %d x %d (%d bpp)\n", sh.disp_w, sh.disp_h, depth);
    mp_msg(MSGT_DEMUX, MSGL_V, "Display size: %d x %d\n", track.display_width, track.display_height);
    // A string with its length in front, in a field of 32 bytes; the mask limits the length to the
    // 31 that remain.
    byte_reader name(description.subspan(COMPRESSOR));
    mp_msg(MSGT_DEMUX, MSGL_V, "Fourcc: %s  Codec: '%s'\n", code_text(track.fourcc).c_str(),
           name.text(name.u8() & 0x1F).c_str());
    return true;
}

}  // namespace mov
