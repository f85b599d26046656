// The published records of RIFF files beside those of stheader.h, and verbose dumps of all of them.
#pragma once
#include <cstdint>
#include <span>

#include "engine/demux/stheader.h"

#pragma pack(push, 1)
struct MainAVIHeader {
    uint32_t dwMicroSecPerFrame, dwMaxBytesPerSec, dwPaddingGranularity, dwFlags, dwTotalFrames, dwInitialFrames;
    uint32_t dwStreams, dwSuggestedBufferSize, dwWidth, dwHeight, dwReserved[4];
};
struct VideoFieldDesc {
    uint32_t CompressedBMHeight, CompressedBMWidth, ValidBMHeight, ValidBMWidth;
    uint32_t ValidBMXOffset, ValidBMYOffset, VideoXOffsetInT, VideoYValidStartLine;
};
struct VideoPropHeader {  // "vprp"; the descriptions of its fields follow
    uint32_t VideoFormatToken, VideoStandard, dwVerticalRefreshRate, dwHTotalInT, dwVTotalInLines;
    uint32_t dwFrameAspectRatio, dwFrameWidthInPixels, dwFrameHeightInLines, nbFieldPerFrame;
};
struct avisuperindex_chunk {  // header of "indx"
    uint32_t fcc, dwSize;
    uint16_t wLongsPerEntry;
    uint8_t bIndexSubType, bIndexType;
    uint32_t nEntriesInUse, dwChunkId, dwReserved[3];
};
struct avistdindex_chunk {  // header of "ix##"
    uint32_t fcc, dwSize;
    uint16_t wLongsPerEntry;
    uint8_t bIndexSubType, bIndexType;
    uint32_t nEntriesInUse, dwChunkId;
    uint64_t qwBaseOffset;
    uint32_t dwReserved3;
};
// One chunk. Its position has 48 bits: the upper 16 are those of `dwFlags`.
struct AVIINDEXENTRY {
    uint32_t ckid, dwFlags, dwChunkOffset, dwChunkLength;

    uint64_t position() const { return uint64_t(dwFlags >> 16) << 32 | dwChunkOffset; }
    void set_position(uint64_t position) {
        dwFlags = (dwFlags & 0xFFFF) | uint32_t(position >> 32) << 16;
        dwChunkOffset = uint32_t(position);
    }
};
#pragma pack(pop)
static_assert(sizeof(MainAVIHeader) == 56 && sizeof(VideoPropHeader) == 36 && sizeof(VideoFieldDesc) == 32 &&
              sizeof(avisuperindex_chunk) == 32 && sizeof(avistdindex_chunk) == 32 && sizeof(AVIINDEXENTRY) == 16);

// Number of the stream that a chunk belongs to, 100 for other chunks.
inline int avi_stream_number(uint32_t ckid) {
    const unsigned tens = (ckid & 0xFF) - '0', ones = (ckid >> 8 & 0xFF) - '0';
    return tens < 10 && ones < 10 ? int(tens * 10 + ones) : 100;
}

// For "%.4s".
inline const char* fourcc_letters(const uint32_t& code) {
    return reinterpret_cast<const char*>(&code);
}

// Tells the decoder where each channel of plain samples belongs, as the extended header of a WAVE file does.
// `speakers` is a mask of FFmpeg's; nothing happens unless it names every channel of surround sound.
void name_speakers(riff_record<WAVEFORMATEX>& wave, uint64_t speakers);

// They write at `level`; long ones are worth an mp_msg_test() first.
void print_avih(const MainAVIHeader& header, int level);
void print_strh(const AVIStreamHeader& header, int level);
void print_video_header(const riff_record<BITMAPINFOHEADER>& video, int level);
void print_wave_header(const riff_record<WAVEFORMATEX>& wave, int level);
void print_vprp(const VideoPropHeader& header, std::span<const VideoFieldDesc> fields, int level);
void print_avisuperindex_chunk(const avisuperindex_chunk& header, int level);
void print_avistdindex_chunk(const avistdindex_chunk& header, int level);
void print_index(std::span<const AVIINDEXENTRY> rows, int level);
