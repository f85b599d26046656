/*
 * Writes the headers of AVI and WAVE data to the log as readable text, and can add a speaker
 * layout to a wave record. The print functions only read what they are given, and their text goes
 * through one helper that sends it to the header log at the caller's level. Lengths that a header
 * claims are held against the bytes or rows really present before anything behind the header is
 * read. The functions share no state and need no order among themselves.
 */
#include "engine/demux/riff/riff.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstring>
#include <string>

#include "engine/base/mp_msg.h"

namespace {

// The attribute lets the compiler check arguments against the format: 2 is the position of format
// and 3 that of the first value after it.
__attribute__((format(printf, 2, 3))) void line(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    mp_msg_va(MSGT_HEADER, level, format, arguments);
    va_end(arguments);
}

// The bytes are gathered into one string so that the dump goes out as a single message. The
// longest item, "[ff] ", takes six bytes with its end mark and fits into item.
void dump_extra(const uint8_t* bytes, size_t count, int level) {
    std::string text = "Unknown extra header dump: ";
    char item[8];
    for (size_t i = 0; i < count; i++) {
        snprintf(item, sizeof item, "[%x] ", bytes[i]);
        text += item;
    }
    line(level, "%s\n", text.c_str());
}

// Fields behind a header may lie at odd addresses, where a plain pointer cast would be undefined;
// memcpy works anywhere. Bytes are taken in the machine's own order, and the caller must have made
// sure that sizeof(Number) of them exist.
template <class Number>
Number at(const uint8_t* bytes) {
    Number value;
    memcpy(&value, bytes, sizeof value);
    return value;
}

}  // namespace

// Puts sample size, speaker mask and sub-format behind the fixed fields, 22 bytes in all. The
// record stays untouched with fewer than three channels, when the mask doesn't have exactly one
// bit per channel, or when it needs more than the field's 32 bits. Six channels with mask 0x3F
// pass, since 0x3F has six bits set.
void name_speakers(riff_record<WAVEFORMATEX>& wave, uint64_t speakers) {
    if (wave->nChannels < 3 || std::popcount(speakers) != wave->nChannels || speakers >> 32) return;
    // The length must be spelled out: the literal contains zero bytes, and a view made without it
    // would end at the first one.
    constexpr std::string_view plain_samples("\1\0\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 16);
    // A copy of the fixed fields, taken before make sets up the record anew and written back right
    // after.
    const WAVEFORMATEX short_header = *wave;
    wave.make(6 + plain_samples.size()) = short_header;
    // The copied header brought its old cbSize along, so it has to be set again after the
    // assignment.
    wave->cbSize = uint16_t(wave.extra_size());
    uint8_t* const extra = wave.extra();
    extra[0] = uint8_t(wave->wBitsPerSample);
    // Stores the mask with its lowest byte first on any machine, at offsets 2 to 5: 0x3F becomes
    // 3F 00 00 00. print_wave_header reads it from the same place.
    for (int i = 0; i < 4; i++) extra[2 + i] = uint8_t(speakers >> 8 * i);
    std::ranges::copy(plain_samples, extra + 6);
}

void print_avih(const MainAVIHeader& header, int level) {
    constexpr struct {
        uint32_t flag;
        const char* text;
    } names[] = {{0x10, " HAS_INDEX"},     {0x20, " MUST_USE_INDEX"},     {0x100, " IS_INTERLEAVED"},
                 {0x800, " TRUST_CKTYPE"}, {0x10000, " WAS_CAPTUREFILE"}, {0x20000, " COPYRIGHTED"}};
    // Each name starts with a space, so they can simply be strung together behind the number. Bits
    // without a name show up only in that number.
    std::string flags;
    for (const auto& name : names)
        if (header.dwFlags & name.flag) flags += name.text;
    line(level, "======= AVI Header =======\n");
    // The rate is a million divided by the microseconds per frame: 40000 gives 25.000. The
    // division is done in floating point, so a header with 0 prints as infinity and doesn't trap.
    line(level, "us/frame: %d  (fps=%5.3f)\n", header.dwMicroSecPerFrame,
         1000000.0f / float(header.dwMicroSecPerFrame));
    line(level, "max bytes/sec: %d\n", header.dwMaxBytesPerSec);
    line(level, "padding: %d\n", header.dwPaddingGranularity);
    line(level, "MainAVIHeader.dwFlags: (%d)%s\n", header.dwFlags, flags.c_str());
    line(level, "frames  total: %d   initial: %d\n", header.dwTotalFrames, header.dwInitialFrames);
    line(level, "streams: %d\n", header.dwStreams);
    line(level, "Suggested BufferSize: %d\n", header.dwSuggestedBufferSize);
    line(level, "Size:  %d x %d\n", header.dwWidth, header.dwHeight);
    line(level, "==========================\n");
}

void print_strh(const AVIStreamHeader& header, int level) {
    line(level, "====== STREAM Header =====\n");
    // The precision in %.4s stops after four letters, as a FourCC has no end mark. The handler is
    // also given in hex, for codes that aren't printable.
    line(level, "Type: %.4s   FCC: %.4s (%X)\n", fourcc_letters(header.fccType), fourcc_letters(header.fccHandler),
         header.fccHandler);
    line(level, "Flags: %d\n", header.dwFlags);
    line(level, "Priority: %d   Language: %d\n", header.wPriority, header.wLanguage);
    line(level, "InitialFrames: %d\n", header.dwInitialFrames);
    // Rate over scale gives units per second: 30000/1001 prints as 29.970.
    line(level, "Rate: %d/%d = %5.3f\n", header.dwRate, header.dwScale, float(header.dwRate) / float(header.dwScale));
    line(level, "Start: %d   Len: %d\n", header.dwStart, header.dwLength);
    line(level, "Suggested BufferSize: %d\n", header.dwSuggestedBufferSize);
    line(level, "Quality %d\n", header.dwQuality);
    line(level, "Sample size: %d\n", header.dwSampleSize);
    line(level, "==========================\n");
}

void print_video_header(const riff_record<BITMAPINFOHEADER>& video, int level) {
    line(level, "======= VIDEO Format ======\n");
    line(level, "  biSize %d\n", video->biSize);
    line(level, "  biWidth %d\n", video->biWidth);
    line(level, "  biHeight %d\n", video->biHeight);
    line(level, "  biPlanes %d\n", video->biPlanes);
    line(level, "  biBitCount %d\n", video->biBitCount);
    // The field's own four bytes serve as the text, so the precision must stay: no end mark
    // follows them.
    line(level, "  biCompression %d='%.4s'\n", video->biCompression,
         reinterpret_cast<const char*>(&video->biCompression));
    line(level, "  biSizeImage %d\n", video->biSizeImage);
    // biSize counts the 40 fixed bytes as well. The test comes first because the unsigned
    // subtraction would wrap for a smaller biSize, and the minimum keeps a biSize larger than the
    // record from reading past its end.
    if (video->biSize > sizeof *video)
        dump_extra(video.extra(), std::min(video->biSize - sizeof *video, video.extra_size()), level);
    line(level, "===========================\n");
}

void print_wave_header(const riff_record<WAVEFORMATEX>& wave, int level) {
    line(level, "======= WAVE Format =======\n");
    line(level, "Format Tag: %d (0x%X)\n", wave->wFormatTag, wave->wFormatTag);
    line(level, "Channels: %d\n", wave->nChannels);
    line(level, "Samplerate: %d\n", wave->nSamplesPerSec);
    line(level, "avg byte/sec: %d\n", wave->nAvgBytesPerSec);
    line(level, "Block align: %d\n", wave->nBlockAlign);
    line(level, "bits/sample: %d\n", wave->wBitsPerSample);
    line(level, "cbSize: %d\n", wave->cbSize);
    const uint8_t* extra = wave.extra();
    // cbSize is the file's claim and extra_size() what is there; the smaller one bounds all reads
    // below.
    size_t size = std::min<size_t>(wave->cbSize, wave.extra_size());
    // The last MP3 field is two bytes at offset 10, so at least 12 bytes are needed. A shorter
    // record falls through to the plain dump.
    if (wave->wFormatTag == 0x55 && size > 11) {
        line(level, "mp3.wID=%d\n", at<uint16_t>(extra));
        line(level, "mp3.fdwFlags=0x%X\n", at<uint32_t>(extra + 2));
        line(level, "mp3.nBlockSize=%d\n", at<uint16_t>(extra + 6));
        line(level, "mp3.nFramesPerBlock=%d\n", at<uint16_t>(extra + 8));
        line(level, "mp3.nCodecDelay=%d\n", at<uint16_t>(extra + 10));
    } else if (wave->wFormatTag == 0xFFFE && size > 21) {
        line(level, "ex.wValidBitsPerSample=%d\n", at<uint16_t>(extra));
        line(level, "ex.dwChannelMask=0x%X\n", at<uint32_t>(extra + 2));
        // Only the first four of the GUID's 16 bytes are shown, the same ones from which
        // wave_codec_id takes the real tag.
        line(level, "ex.SubFormat=%d (0x%X)\n", at<uint32_t>(extra + 6), at<uint32_t>(extra + 6));
    } else if (size) {
        dump_extra(extra, size, level);
    }
    line(level, "==========================================================================\n");
}

void print_vprp(const VideoPropHeader& header, std::span<const VideoFieldDesc> fields, int level) {
    line(level, "======= Video Properties Header =======\n");
    line(level, "Format: %d  VideoStandard: %d\n", header.VideoFormatToken, header.VideoStandard);
    line(level, "VRefresh: %d  HTotal: %d  VTotal: %d\n", header.dwVerticalRefreshRate, header.dwHTotalInT,
         header.dwVTotalInLines);
    // Both halves of the ratio are packed into 32 bits, width on top: 0x00040003 prints as 4:3.
    line(level, "FrameAspect: %d:%d  Framewidth: %d  Frameheight: %d\n", header.dwFrameAspectRatio >> 16,
         header.dwFrameAspectRatio & 0xFFFF, header.dwFrameWidthInPixels, header.dwFrameHeightInLines);
    line(level, "Fields: %d\n", header.nbFieldPerFrame);
    // The header may announce more fields than were handed over, so the loop ends at the smaller
    // number. The line above still shows the announced one.
    for (size_t i = 0; i < std::min<size_t>(header.nbFieldPerFrame, fields.size()); i++) {
        const VideoFieldDesc& field = fields[i];
        line(level, "  == Field %d description ==\n", int(i));
        line(level, "  CompressedBMHeight: %d  CompressedBMWidth: %d\n", field.CompressedBMHeight,
             field.CompressedBMWidth);
        line(level, "  ValidBMHeight: %d  ValidBMWidth: %d\n", field.ValidBMHeight, field.ValidBMWidth);
        line(level, "  ValidBMXOffset: %d  ValidBMYOffset: %d\n", field.ValidBMXOffset, field.ValidBMYOffset);
        line(level, "  VideoXOffsetInT: %d  VideoYValidStartLine: %d\n", field.VideoXOffsetInT,
             field.VideoYValidStartLine);
    }
    line(level, "=======================================\n");
}

// Shows the header alone; the entries it counts aren't printed.
void print_avisuperindex_chunk(const avisuperindex_chunk& header, int level) {
    line(level, "====== AVI Super Index Header ========\n");
    line(level, "  FCC (%.4s) dwSize (%d) wLongsPerEntry(%d)\n", fourcc_letters(header.fcc), header.dwSize,
         header.wLongsPerEntry);
    line(level, "  bIndexSubType (%d) bIndexType (%d)\n", header.bIndexSubType, header.bIndexType);
    line(level, "  nEntriesInUse (%d) dwChunkId (%.4s)\n", header.nEntriesInUse, fourcc_letters(header.dwChunkId));
    line(level, "  dwReserved[0] (%d) dwReserved[1] (%d) dwReserved[2] (%d)\n", header.dwReserved[0],
         header.dwReserved[1], header.dwReserved[2]);
    line(level, "===========================\n");
}

void print_avistdindex_chunk(const avistdindex_chunk& header, int level) {
    line(level, "====== AVI Standard Index Header ========\n");
    line(level, "  FCC (%.4s) dwSize (%d) wLongsPerEntry(%d)\n", fourcc_letters(header.fcc), header.dwSize,
         header.wLongsPerEntry);
    line(level, "  bIndexSubType (%d) bIndexType (%d)\n", header.bIndexSubType, header.bIndexType);
    line(level, "  nEntriesInUse (%d) dwChunkId (%.4s)\n", header.nEntriesInUse, fourcc_letters(header.dwChunkId));
    // The cast makes the 64-bit offset fit %llX on platforms where the fixed-width type is a plain
    // long.
    line(level, "  qwBaseOffset (0x%llX) dwReserved3 (%d)\n", static_cast<unsigned long long>(header.qwBaseOffset),
         header.dwReserved3);
    line(level, "===========================\n");
}

// Keeps running totals per stream while it goes through the rows. avi_stream_number must stay
// within 0 to 100, as its result indexes both arrays unchecked.
void print_index(std::span<const AVIINDEXENTRY> rows, int level) {
    unsigned bytes[101] = {}, chunks[101] = {};
    for (size_t i = 0; i < rows.size(); i++) {
        const AVIINDEXENTRY& row = rows[i];
        int stream = avi_stream_number(row.ckid);
        // Totals are printed before this row is added, so they tell where the chunk begins within
        // its stream: after a first chunk of 1000 bytes, the second shows 1000 and 1. The decimals
        // behind the arrows are these totals times fixed factors and take nothing from the
        // stream's header.
        line(level, "%5d:  %.4s  %4X  %016llX  len:%6d  pos:%7d->%7.3f %7d->%7.3f\n", int(i), fourcc_letters(row.ckid),
             row.dwFlags & 0xFFFF, static_cast<unsigned long long>(row.position()), row.dwChunkLength, bytes[stream],
             double(float(bytes[stream]) * 5.3341868e-5f), chunks[stream],
             double(float(chunks[stream]) * 0.041708376f));
        bytes[stream] += row.dwChunkLength;
        chunks[stream]++;
    }
}
