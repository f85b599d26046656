/*
 * Unpacks Ogg pages that an AVI file carries as its sound. init_avi_with_ogg() decides by the
 * format tag whether this applies and, if the headers are in the format record, reads them at
 * once. Otherwise unpack() takes them from the pages and describes the sound when the first frame
 * comes out.
 */
#include "engine/demux/ogg/in_avi.h"

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"

namespace {

constexpr uint16_t HEADERS_IN_CHUNKS = 0x674F, HEADERS_IN_RECORD = 0xFFFE;
constexpr size_t EXTENSION_SIZE = 22;  // of an extensible record; the sizes of the three headers follow

}  // namespace

// Needs stream_.format.audio to be set, which both callers make sure of.
void ogg_in_avi::describe(sh_audio_t& sound) {
    const sh_audio_t& inside = *stream_.format.audio;
    sound.format = inside.format;
    sound.av_codec = inside.av_codec;
    sound.wf = inside.wf;
    sound.codecdata = inside.codecdata;
    sound.samplerate = inside.samplerate;
    sound.channels = inside.channels;
    sound.needs_parsing = inside.needs_parsing;
    has_headers_ = true;
}

void ogg_in_avi::unpack(const demux_packet_t& chunk, demux_stream_t* ds) {
    pages_.add({chunk.buffer, size_t(chunk.len)});
    while (auto page = pages_.next()) {
        if (page->serial() != stream_.serial()) {
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "AVI Ogg found page with serial %d\n", page->serial());
            // Another serial number means that another logical stream begins, so the old one's
            // state must not be applied to its pages.
            stream_.begin_link(page->serial(), MP_NOPTS_VALUE, false);
        }
        page->pos = chunk.pos;
        for (const ogg_frame_t& frame : stream_.take_page(*page)) {
            if (!stream_.format.audio) break;
            if (!has_headers_ && ds->sh) describe(static_cast<sh_audio_t&>(*ds->sh));
            queue_ogg_frame(ds, frame);
        }
    }
}

void ogg_in_avi::restart() {
    pages_.restart(0);
    stream_.restart();
}

std::unique_ptr<ogg_in_avi> init_avi_with_ogg(sh_audio_t& sound) {
    if (sound.format == HEADERS_IN_CHUNKS) {
        sound.av_codec = AV_CODEC_ID_VORBIS;
        return std::make_unique<ogg_in_avi>();
    }
    if (sound.wf->wFormatTag != HEADERS_IN_RECORD || sound.av_codec) return nullptr;
    byte_reader record({sound.wf.extra(), sound.wf->cbSize});
    record.skip(EXTENSION_SIZE);
    // Values in braces are read from left to right, so the sizes come in their order. They take 12
    // bytes, and the first header begins at 22 + 12 = 34.
    const uint32_t sizes[] = {record.le32(), record.le32(), record.le32()};
    if (record.failed()) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "AVI Ogg : Initial audio header is too small !!!!!\n");
        return nullptr;
    }
    auto ogg = std::make_unique<ogg_in_avi>();
    for (const uint32_t size : sizes)
        if (const auto header = record.bytes(size); !header.empty()) ogg->stream_.take_header(header);
    // All three headers have to be there and accepted, since describe() relies on what they set
    // up.
    if (record.failed() || ogg->stream_.format.vorbis_headers.size() != std::size(sizes)) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "AVI Ogg : Audio header is too small !!!!!\n");
        return nullptr;
    }
    ogg->describe(sound);
    return ogg;
}
