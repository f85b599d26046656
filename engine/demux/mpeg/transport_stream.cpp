// MPEG transport streams (TS, M2TS): packets of 188 bytes, each with a piece of the stream or table that its PID names.
#include <cmath>
#include <cstring>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/demux/mpeg/multiplex.h"
#include "engine/demux/mpeg/options.h"
#include "engine/demux/mpeg/program_tables.h"
#include "engine/demux/readers.h"

using namespace mpeg;

namespace {

constexpr size_t TS_PACKET_SIZE = 188;
constexpr size_t framings[] = {188, 204, 192};  // with error correction behind, or a time in front
constexpr uint8_t SYNC = 0x47;
constexpr int PIDS = 8192, NULL_PID = 8191, FIRST_FREE_PID = 16;
constexpr size_t LATEST_FIRST_SYNC = 65535, CHECKED_PACKETS = 32, FEWEST_PACKETS = 8;
constexpr int PRIVATE_1 = 0xBD, SL_PACKETIZED = 0xFA, EXTENDED = 0xFD, TRUEHD_SUBSTREAM = 0x72;

int pid_of(const uint8_t* packet) {
    return (packet[1] & 0x1F) << 8 | packet[2];
}

size_t find_sync_byte(byte_span bytes, size_t from) {
    const void* sync = from < bytes.size() ? memchr(&bytes[from], SYNC, bytes.size() - from) : nullptr;
    return sync ? size_t(static_cast<const uint8_t*>(sync) - bytes.data()) : bytes.size();
}

// Do packets of this size begin here, with counters that mostly count?
bool are_packets(byte_span bytes, size_t size) {
    const size_t count = std::min(bytes.size() / size, CHECKED_PACKETS);
    for (size_t i = 0; i < count; i++)
        if (bytes[i * size] != SYNC) return false;
    std::map<int, int> counters;
    int good = 0, bad = 0;
    for (size_t i = 0; i < count; i++) {
        const uint8_t* packet = &bytes[i * size];
        const int pid = pid_of(packet), counter = packet[3] & 15;
        if (pid < FIRST_FREE_PID || pid == NULL_PID || !(packet[3] & 0x10)) continue;
        ++(!counters.contains(pid) || counter == (counters[pid] + 1) % 16 ? good : bad);
        counters[pid] = counter;
    }
    return count >= FEWEST_PACKETS && good >= bad;
}

struct ts_pid_t {
    track* stream = nullptr;
    bool is_table = false;
    ts_section_t section;
    int descriptors_of = 0;  // the program whose MPEG-4 descriptors it brings
    std::optional<mp4_sl_config_t> sl;
    bool is_synced = false;       // the start of the PES packet was seen
    std::vector<uint8_t> header;  // of one that doesn't fit into a packet
    int payload_size = -1;        // still to come; -1: up to the next start
};

class transport_reader : public multiplex {
  public:
    using multiplex::multiplex;
    bool find_packets();

  private:
    found next_piece(piece& next) override;
    void jump(int64_t position) override;
    listing track_list() const override;
    int64_t survey_size() const override { return ts_probe; }
    int wanted_program() const override { return ts_prog; }
    int slot_for(const track& track) const override;
    void report_tracks() const override;
    int own_control(int command, void* argument) override;

    ts_pid_t& state_of(int pid);
    void find_sync();
    void read_clock(int pid, byte_reader field);
    void take_section(int pid, byte_span section);
    void take_program(int number);
    bool start_unit(int pid, ts_pid_t& state, piece& next);

    size_t packet_size_ = TS_PACKET_SIZE;
    bool in_step_ = false;
    std::vector<std::unique_ptr<ts_pid_t>> pids_;
    std::vector<ts_pid_t*> used_pids_;
    ts_programs programs_;
    std::vector<uint8_t> long_header_;  // what the last piece points into, when its header came in parts
};

bool transport_reader::find_packets() {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for MPEG-TS...\n");
    pids_.resize(PIDS);
    constexpr size_t RUN = CHECKED_PACKETS * 204;
    size_t at = 0;
    for (const size_t latest : {size_t(204), LATEST_FIRST_SYNC}) {  // nearly all begin at once
        const byte_span bytes = peek_for_check(window_, demuxer_.stream, latest + RUN);
        for (; (at = find_sync_byte(bytes, at)) < std::min(latest, bytes.size()); at++) {
            for (const size_t size : framings) {
                if (!are_packets(bytes.subspan(at), size)) continue;
                packet_size_ = size;
                return true;
            }
        }
        at = std::min(at, latest);
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "THIS DOESN'T LOOK LIKE AN MPEG-TS FILE!\n");
    return false;
}

ts_pid_t& transport_reader::state_of(int pid) {
    auto& state = pids_[size_t(pid)];
    if (!state) {
        state.reset(new ts_pid_t{.is_table = pid == 0});
        used_pids_.push_back(state.get());
    }
    return *state;
}

void transport_reader::jump(int64_t position) {
    window_.jump(position);
    in_step_ = false;
    for (ts_pid_t* state : used_pids_) {
        state->is_synced = false;
        state->header.clear();
        state->section.forget_part();
    }
}

// The sync byte is common in payloads: it counts when the next packets have theirs too.
void transport_reader::find_sync() {
    const byte_span bytes = window_.peek(4 * packet_size_);
    const auto holds = [&](size_t at) { return at >= bytes.size() || bytes[at] == SYNC; };
    size_t at = 0;
    while ((at = find_sync_byte(bytes, at)) < packet_size_ && at < bytes.size()) {
        in_step_ = holds(at + packet_size_) && holds(at + 2 * packet_size_);
        // The times in front of packets change slowly, and may have the same byte for long.
        if (in_step_ && packet_size_ == 192 && at + 4 + 2 * packet_size_ < bytes.size())
            for (size_t later = at + 4; later > at + 2; later--)
                if (holds(later) && holds(later + packet_size_) && holds(later + 2 * packet_size_)) at = later;
        if (in_step_) break;
        at++;
    }
    window_.skip(at);
}

void transport_reader::read_clock(int pid, byte_reader field) {
    if (!(field.u8() & 0x10)) return;
    const auto program = programs_.find(program_);
    const uint64_t clock = field.be(6);
    if (!field.failed() && program != programs_.end() && program->second.PCR_PID == pid)
        demuxer_.reference_clock = double((clock >> 15) * 300 + (clock & 0x1FF)) / 27e6;
}

void transport_reader::take_program(int number) {
    const ts_pmt_t& program = programs_[number];
    for (const ts_pmt_es_t& listed : program.es) {
        ts_pid_t& state = state_of(listed.pid);
        if (listed.stream_type == STREAM_TYPE_SL_SECTION) state.descriptors_of = number;
        state.is_table = state.descriptors_of || !listed.pid;
        if (!state.stream) state.stream = &track_at(listed.pid, listed.pid);
        track& track = *state.stream;
        if (!track.program || number == ts_prog) track.program = number;
        if (track.sh) continue;
        track.lang = listed.lang;
        track.setup = listed.setup;
        if (listed.type && !(track.seen && track.type)) track.type = listed.type;
        track.type_is_certain = listed.type == ES_TRUEHD || listed.type == ES_BLURAY_LPCM || listed.type == ES_S302M;
        if (const auto described = program.mp4es.find(listed.mp4_es_id); described != program.mp4es.end()) {
            track.type = described->second.object_type;
            track.setup = described->second.setup;
            state.sl = described->second.sl;
        } else if (listed.stream_type == STREAM_TYPE_SL_PES) {
            track.kind_by_id = es_kind::video;  // or sound: it is to be played, so we must learn what it is
        }
    }
}

void transport_reader::take_section(int pid, byte_span section) {
    if (const int number = state_of(pid).descriptors_of) {
        parse_sl_section(section, programs_[number]);
        take_program(number);
    } else if (pid) {
        if (const int number = parse_pmt(section, programs_)) take_program(number);
    } else {
        parse_pat(section, programs_);
        for (const auto& [number, program] : programs_) {
            ts_pid_t& state = state_of(program.pmt_pid);
            if (state.stream && state.stream->sh)
                mp_msg(MSGT_DEMUX, MSGL_ERR, "Argh! Data pid %d used in the PMT, Skipping PMT parsing!\n",
                       program.pmt_pid);
            else
                state.is_table = true;
        }
    }
}

// Private streams that no table explains, as on a DVD or by their first bytes.
void guess_private_type(track& track, byte_span payload, bool aligned) {
    if (payload.size() < 8) return;
    const es_type sound = identify_audio(payload, true);
    if (sound == ES_AC3 || sound == ES_EAC3 || sound == ES_DTS) track.type = sound;
    if (!aligned || track.type) return;
    if (payload[0] == 0x20 && payload[1] == 0 && payload[2] == 0x0F)
        track.type = TS_SPU_DVB;
    else if (payload[0] >> 5 == 1)
        track.type = TS_SPU_DVD;
    else if (payload[0] >> 3 == 0x10 && payload[4] == 0x0B && payload[5] == 0x77)
        track.type = ES_AC3;
    else if (payload[0] >> 4 == 0xA && payload[6] == 0x80) {
        track.type = ES_LPCM;
        track.type_is_certain = true;
        track.setup.assign(payload.begin() + 4, payload.begin() + 7);
    }
}

size_t private_header_size(es_type type, byte_span payload) {
    if (type == ES_AC3)
        return payload.size() > 6 && payload[0] >> 3 == 0x10 && payload[4] == 0x0B && payload[5] == 0x77 ? 4 : 0;
    return type == TS_SPU_DVB ? 2 : type == TS_SPU_DVD ? 1 : type == ES_LPCM ? 7 : 0;
}

// Takes the PES header off the piece. False when there is nothing to hand on yet, or at all.
bool transport_reader::start_unit(int pid, ts_pid_t& state, piece& next) {
    state.is_synced = false;
    if (!state.header.empty()) {
        long_header_ = std::exchange(state.header, {});
        long_header_.insert(long_header_.end(), next.bytes.begin(), next.bytes.end());
        next.bytes = long_header_;
    }
    const pes_header header = parse_pes_header(next.bytes);
    if (header.fault == pes_fault::too_short && next.bytes.size() < PES_LONGEST_HEADER)
        state.header.assign(next.bytes.begin(), next.bytes.end());
    const int id = header.stream_id;
    if (header.fault != pes_fault::none || header.size == 6) return false;
    if (id == EXTENDED && audio_substream_id != -1 && header.substream_id != audio_substream_id) return false;
    if (!state.stream) state.stream = &track_at(pid, pid);
    track& track = *state.stream;
    byte_span payload = next.bytes.subspan(size_t(header.size));
    const bool truehd = id == EXTENDED && header.substream_id == TRUEHD_SUBSTREAM;
    if (!track.type) {
        if (id >> 4 == 0xE) track.kind_by_id = es_kind::video;
        if (id >> 5 == 6) track.kind_by_id = es_kind::audio;
        if (id == PRIVATE_1) guess_private_type(track, payload, header.aligned);
        if (truehd) track.type = ES_TRUEHD;
    }
    // On a Blu-ray, AC-3 for older players comes in between.
    if (track.type == ES_TRUEHD && id == EXTENDED && header.substream_id >= 0 && !truehd) return false;

    next.starts = true;
    next.pts = header.pts;
    next.dts = header.dts;
    size_t skipped = id == PRIVATE_1 ? private_header_size(track.type, payload) : 0;
    if (const auto sl = id == SL_PACKETIZED && state.sl ? mp4_parse_sl_packet(*state.sl, payload) : std::nullopt) {
        skipped = sl->size;
        next.starts = sl->starts_unit;
        if (sl->pts) next.pts = std::llround(std::fmod(*sl->pts * PES_CLOCK, 0x1p33));
    }
    skipped = std::min(skipped, payload.size());
    next.bytes = payload.subspan(skipped);
    // Some writers let the length of a large picture overflow.
    const bool bounded = header.packet_length && track.kind() != es_kind::video;
    state.payload_size = bounded ? std::max(header.payload_size() - int(skipped), 0) : -1;
    return state.is_synced = true;
}

multiplex::found transport_reader::next_piece(piece& next) {
    const byte_span bytes = window_.peek(packet_size_);
    if (bytes.size() < TS_PACKET_SIZE) return found::end;
    in_step_ &= bytes[0] == SYNC;
    if (!in_step_) {
        find_sync();
        return found::nothing_yet;
    }
    window_.skip(packet_size_);
    const int pid = pid_of(bytes.data());
    const bool broken = bytes[1] & 0x80, starts = bytes[1] & 0x40 && !broken;
    if ((broken && !ts_keep_broken) || pid == NULL_PID || (pid > 0 && pid < FIRST_FREE_PID)) return found::nothing_yet;
    size_t begin = 4;
    if (bytes[3] & 0x20) {
        begin += 1 + bytes[4];
        if (begin <= TS_PACKET_SIZE) read_clock(pid, byte_reader(bytes.subspan(5, bytes[4])));
    }
    if (!(bytes[3] & 0x10) || begin >= TS_PACKET_SIZE || (!starts && !pids_[size_t(pid)])) return found::nothing_yet;

    ts_pid_t& state = state_of(pid);
    next = {.bytes = bytes.subspan(begin, TS_PACKET_SIZE - begin), .starts = false};
    if (state.is_table) {
        state.section.collect(next.bytes, starts, [&](byte_span section) { take_section(pid, section); });
        return found::nothing_yet;
    }
    if (starts) state.header.clear();
    if (starts || !state.header.empty() ? !start_unit(pid, state, next) : !state.is_synced) return found::nothing_yet;
    if (state.payload_size >= 0) {
        next.bytes = next.bytes.first(std::min(next.bytes.size(), size_t(state.payload_size)));
        state.payload_size -= int(next.bytes.size());
        state.is_synced = state.payload_size > 0;
    }
    next.ends = !state.is_synced && !state.sl;
    next.of = state.stream;
    return found::piece;
}

// A recording of one program often has the PAT of the whole channel.
multiplex::listing transport_reader::track_list() const {
    const auto is_known = [](const auto& program) { return program.second.is_known; };
    if (!programs_.empty() && std::ranges::all_of(programs_, is_known)) return listing::complete;
    return programs_.contains(ts_prog) && !programs_.at(ts_prog).is_known ? listing::awaited : listing::none;
}

int transport_reader::slot_for(const track& added) const {
    return int(
        std::ranges::count_if(tracks_, [&](const auto& other) { return other->sh && other->kind() == added.kind(); }));
}

void transport_reader::report_tracks() const {
    std::string video = "NO VIDEO! ", audio = "NO AUDIO! (try increasing -tsprobe)", subtitles;
    for (const auto& track : tracks_) {
        if (!track->sh) continue;
        const std::string name = std::string(traits_of(track->type).name) + "(pid=" + std::to_string(track->id) + ")";
        if (track->sh == demuxer_.video->sh) video = "VIDEO " + name + " ";
        if (track->sh == demuxer_.audio->sh) audio = "AUDIO " + name;
        if (track->kind() == es_kind::subtitle && subtitles.empty()) subtitles = " SUB " + name + " ";
    }
    mp_msg(MSGT_DEMUXER, MSGL_INFO, "%s%s%s PROGRAM N. %d\n", video.c_str(), audio.c_str(),
           subtitles.empty() ? " NO SUBS (yet)! " : subtitles.c_str(), program_);
}

int transport_reader::own_control(int command, void* argument) {
    if (command != DEMUXER_CTRL_IDENTIFY_PROGRAM || programs_.size() < 2) return DEMUXER_CTRL_NOTIMPL;
    auto& wanted = *static_cast<demux_program_t*>(argument);
    std::vector<demux_program_t> playable;
    for (const auto& [number, program] : programs_) {
        demux_program_t tracks{number, -2, -2, -2};
        for (const ts_pmt_es_t& listed : program.es) {
            const track& track = *state_of(listed.pid).stream;
            if (track.sh && track.kind() == es_kind::video && tracks.vid < 0) tracks.vid = track.id;
            if (track.sh && track.kind() == es_kind::audio && tracks.aid < 0) tracks.aid = track.id;
        }
        if (tracks.vid >= 0 || tracks.aid >= 0) playable.push_back(tracks);
    }
    const bool next = wanted.progid == -1;
    auto chosen = next ? std::ranges::upper_bound(playable, program_, {}, &demux_program_t::progid)
                       : std::ranges::find(playable, wanted.progid, &demux_program_t::progid);
    if (next && chosen == playable.end()) chosen = playable.begin();
    if (chosen == playable.end() || (next && chosen->progid == program_)) return DEMUXER_CTRL_NOTIMPL;
    wanted = *chosen;
    program_ = wanted.progid;
    return DEMUXER_CTRL_OK;
}

int ts_check_file_dmx(demuxer_t& demuxer) {
    return multiplex::attach<transport_reader>(demuxer).find_packets() ? DEMUXER_TYPE_MPEG_TS : 0;
}

}  // namespace

const demuxer_desc_t demuxer_desc_mpeg_ts = multiplex::row({.info = "MPEG-TS demuxer",
                                                            .name = "mpegts",
                                                            .shortdesc = "TS",
                                                            .comment = "",
                                                            .type = DEMUXER_TYPE_MPEG_TS,
                                                            .check_file = ts_check_file_dmx,
                                                            .open = multiplex::open});
