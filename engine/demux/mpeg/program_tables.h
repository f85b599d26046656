// The tables of a transport stream: which programs there are (PAT), and what each consists of (PMT).
#pragma once
#include <functional>

#include "engine/base/mp_msg.h"
#include "engine/demux/mpeg/mp4_systems.h"

namespace mpeg {

// Gathers the sections that come on one PID.
class ts_section_t {
  public:
    // `take` gets each whole one from its table id on, unless it only repeats the last or is a damaged successor.
    void collect(byte_span payload, bool starts, const std::function<void(byte_span)>& take);
    void forget_part() { part_.clear(); }

  private:
    void append(byte_span bytes, const std::function<void(byte_span)>& take);

    std::vector<uint8_t> part_, last_;
    int skip_ = 0;  // bytes before the last section that began
    bool verbose_ = mp_msg_test(MSGT_DEMUX, MSGL_V);
};

struct ts_pmt_es_t {
    int pid = 0, stream_type = 0;
    es_type type = ES_NONE;
    std::string lang;
    std::vector<uint8_t> setup;  // the pages of subtitles, as FFmpeg's decoders take them
    int mp4_es_id = 0;
};
inline constexpr int STREAM_TYPE_SL_PES = 0x12, STREAM_TYPE_SL_SECTION = 0x13;

struct ts_pmt_t {
    int pmt_pid = 0;
    bool is_known = false;  // else the PAT has only promised it
    int PCR_PID = -1;
    std::vector<ts_pmt_es_t> es;
    mp4_streams mp4es;
};
using ts_programs = std::map<int, ts_pmt_t>;  // by number

void parse_pat(byte_span section, ts_programs& programs);
int parse_pmt(byte_span section, int pid, ts_programs& programs);  // the program's number; 0 when it is refused
void parse_sl_section(byte_span section, ts_pmt_t& program);

}  // namespace mpeg
