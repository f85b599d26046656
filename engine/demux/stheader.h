// What is known of one elementary stream, from the container reader to the decoder and the filter chain.
#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/base/globals.h"
#include "engine/base/private_data.h"

struct AVCodecContext;
struct AVCodecParserContext;
struct af_stream_t;
struct ad_functions_t;
struct vd_functions_t;
struct codecs_t;
struct demux_stream_t;
class subtitle_track;
struct vf_instance_t;

// The published RIFF records: little-endian, extra bytes directly behind them.
#pragma pack(push, 1)
struct WAVEFORMATEX {
    uint16_t wFormatTag, nChannels;
    uint32_t nSamplesPerSec, nAvgBytesPerSec;
    uint16_t nBlockAlign, wBitsPerSample, cbSize;
};
struct BITMAPINFOHEADER {
    uint32_t biSize;
    int32_t biWidth, biHeight;
    uint16_t biPlanes, biBitCount;
    uint32_t biCompression, biSizeImage;
    int32_t biXPelsPerMeter, biYPelsPerMeter;
    uint32_t biClrUsed, biClrImportant;
};
struct AVIStreamHeader {
    uint32_t fccType, fccHandler, dwFlags;
    uint16_t wPriority, wLanguage;
    uint32_t dwInitialFrames, dwScale, dwRate, dwStart, dwLength, dwSuggestedBufferSize, dwQuality, dwSampleSize;
    int16_t rcFrame[4];
};
#pragma pack(pop)
static_assert(sizeof(WAVEFORMATEX) == 18 && sizeof(BITMAPINFOHEADER) == 40 && sizeof(AVIStreamHeader) == 56);

// A RIFF record with its extra bytes, in one owned block that knows its size; reads as a pointer to the record.
template <class Record>
class riff_record {
  public:
    Record* operator->() const { return get(); }
    Record& operator*() const { return *get(); }
    Record* get() const {
        return bytes_.empty() ? nullptr : reinterpret_cast<Record*>(const_cast<uint8_t*>(bytes_.data()));
    }
    explicit operator bool() const { return !bytes_.empty(); }
    // A zeroed record with room for `extra` bytes.
    Record& make(size_t extra = 0) {
        bytes_.assign(sizeof(Record) + extra, 0);
        return *get();
    }
    uint8_t* extra() const { return const_cast<uint8_t*>(bytes_.data()) + sizeof(Record); }
    size_t extra_size() const { return bytes_.empty() ? 0 : bytes_.size() - sizeof(Record); }  // allocated
    void reset() { bytes_.clear(); }

  private:
    std::vector<uint8_t> bytes_;
};

struct sh_common_t {
    demux_stream_t* ds = nullptr;
    const codecs_t* codec = nullptr;
    uint32_t format = 0;  // FourCC or RIFF audio tag
    int av_codec = 0;     // AVCodecID, from readers that know more than the tag says; else 0. See codec_tags.h
    bool initialized = false;
    int needs_parsing = 0;
    AVCodecContext* avctx = nullptr;  // of the parser
    AVCodecParserContext* parser = nullptr;
    double pts = MP_NOPTS_VALUE;
    private_data context;  // the decoder driver's
    std::string lang;      // empty when none
    std::string name;      // title of the track, empty when none
    bool default_track = false;
    int told_as = 0;         // the demuxer's `tracks_told` by then
    std::set<int> programs;  // of a broadcast, that it belongs to; none when nobody tells
    // Put here by whoever decodes the stream, for its reader; null until then.
    void (*resync)(sh_common_t& sh) = nullptr;      // forget what was decoded: the next packet is from elsewhere
    void (*skip_frame)(sh_common_t& sh) = nullptr;  // sound only: pass over one frame without playing it
};

struct sh_audio_t : sh_common_t {
    int aid = -1;
    int sample_format = 9;  // signed 16-bit little-endian
    int samplerate = 0;
    int samplesize = 2;
    int channels = 0;
    int o_bps = 0;  // decoded bytes per second
    int i_bps = 0;  // compressed bytes per second, 0 when not known
    int audio_in_minsize = 0;
    std::vector<uint8_t> a_in_buffer;
    int a_in_buffer_len = 0;
    int audio_out_minsize = 8192;
    std::vector<uint8_t> a_buffer;  // decoded
    int a_buffer_len = 0;
    std::vector<uint8_t> a_out_buffer;  // filtered
    int a_out_buffer_len = 0;
    int64_t a_silence = 0;           // bytes of it that are due before the next decoded sample
    bool fills_gaps = true;          // with silence, to stay in step with a picture; else time stamps may jump
    std::vector<uint8_t> a_history;  // decoded samples that have gone through the filters lately
    std::shared_ptr<af_stream_t> afilter;
    const ad_functions_t* ad_driver = nullptr;
    AVIStreamHeader audio{};
    riff_record<WAVEFORMATEX> wf;
    std::vector<uint8_t> codecdata;
    int64_t pts_bytes = 0;
};

enum class first_field { unknown, top, bottom };
// From the number by which both QuickTime and Matroska tell it.
constexpr first_field first_field_of(unsigned code) {
    if (code == 1 || code == 9) return first_field::top;
    return code == 6 || code == 14 ? first_field::bottom : first_field::unknown;
}

struct sh_video_t : sh_common_t {
    int vid = -1;
    float timer = 0;
    float num_frames = 0;
    int num_frames_decoded = 0;
    double i_pts = 0;
    float next_frame_time = 0;
    double last_pts = MP_NOPTS_VALUE;
    double buffered_pts[32] = {};
    int num_buffered_pts = 0;
    float fps = 0;
    float frametime = 0;
    float aspect = 0;
    float stream_aspect = 0;
    int i_bps = 0;
    int disp_w = 0, disp_h = 0;
    unsigned outfmtidx = 0;
    uint32_t outfmt = 0;                 // image format that the decoder puts out
    double packet_pts = MP_NOPTS_VALUE;  // of the packet that is being decoded
    double last_picture_pts = MP_NOPTS_VALUE;
    bool times_are_in_decoding_order = false;
    const vd_functions_t* mpvdec = nullptr;  // the driver that decodes it
    vf_instance_t* vfilter = nullptr;        // head of the chain
    int vo_flags = 0;                        // what the chain answered to the format in `outfmt`, see vfcap
    int vf_initialized = 0;
    AVIStreamHeader video{};
    riff_record<BITMAPINFOHEADER> bih;
    std::vector<uint8_t> ImageDesc;
    int rotation = 0;       // degrees clockwise by which the picture must be turned to stand upright: 0, 90, 180 or 270
    bool mirrored = false;  // before that turn, its rows must change places
    // What the container says of the colours; the decoder's own word comes first.
    // AVCOL_RANGE_*, AVCOL_SPC_*, AVCOL_TRC_*; 0, 2 and 2 when it doesn't.
    int color_range = 0, color_space = 2, color_curve = 2;
    first_field field_order = first_field::unknown;  // likewise
    bool repeats_fields = false;                     // a picture has asked for it: the film is telecined by flags
};

struct sh_sub_t : sh_common_t {
    int sid = -1;
    char type = 0;  // letter of the kind, see sh_sub_type2str
    std::vector<uint8_t> extradata;
    // Text is UTF-8. ASS packets of the FFmpeg reader hold one event each, "ReadOrder,Layer,Style,Name,MarginL,MarginR,
    // MarginV,Effect,Text"; their times are those of the packet.
    bool is_webvtt = false;                 // text in its markup
    std::shared_ptr<subtitle_track> track;  // made by the subtitles when it is first shown
};

const char* sh_sub_type2str(int letter);
