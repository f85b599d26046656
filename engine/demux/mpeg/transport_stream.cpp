// MPEG transport streams (TS, M2TS): packets of 188 bytes, each with a piece of the stream or table that its PID names.
#include <cmath>
#include <cstring>
#include <utility>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/multiplex.h"
#include "engine/demux/mpeg/options.h"
#include "engine/demux/mpeg/program_tables.h"

using namespace mpeg;

namespace {

constexpr size_t TS_PACKET_SIZE = 188;
constexpr size_t framings[] = {188, 204, 192};  // with error correction behind, or a time in front
constexpr uint8_t SYNC = 0x47;
constexpr int PIDS = 8192, NULL_PID = 8191, FIRST_FREE_PID = 16;
// A check reads at most 32 packets and wants at least 8. The first packet has to begin before byte
// 65535.
constexpr size_t LATEST_FIRST_SYNC = 65535, CHECKED_PACKETS = 32, FEWEST_PACKETS = 8;
constexpr int PRIVATE_1 = 0xBD, SL_PACKETIZED = 0xFA, EXTENDED = 0xFD;
// On a Blu-ray, AC-3 for older players comes in between TrueHD. It is a track of its own, whose id is this much higher.
constexpr int TRUEHD_SUBSTREAM = 0x72, CORE_SUBSTREAM = 0x76, CORE_ID = PIDS;

// Nothing in their first bytes could tell better.
bool is_certain(es_type listed) {
    return listed == ES_TRUEHD || listed == ES_BLURAY_LPCM || listed == ES_S302M;
}

// The PID has 13 bits: the low five of the second byte and all of the third. Bytes 0x41 0x00 give
// 0x100, or 256. The result is at most 8191, so it can index pids_ without a check.
int pid_of(const uint8_t* packet) {
    return (packet[1] & 0x1F) << 8 | packet[2];
}

// Gives bytes.size() when there is no sync byte, or when from is already at the end, so callers
// compare the result with the size.
size_t find_sync_byte(byte_span bytes, size_t from) {
    const void* sync = from < bytes.size() ? memchr(&bytes[from], SYNC, bytes.size() - from) : nullptr;
    return sync ? size_t(static_cast<const uint8_t*>(sync) - bytes.data()) : bytes.size();
}

// Do packets of this size begin here, with counters that mostly count?
bool are_packets(byte_span bytes, size_t size) {
    const size_t count = std::min(bytes.size() / size, CHECKED_PACKETS);
    // Sync bytes are compared first, over all the packets, because that rejects most wrong offsets
    // before any counters are looked at.
    for (size_t i = 0; i < count; i++) {
        if (bytes[i * size] == SYNC) continue;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "GET_PACKET_SIZE, pos %zu, char: %2x\n", i, bytes[i * size]);
        return false;
    }
    std::map<int, int> counters;
    int good = 0, bad = 0;
    for (size_t i = 0; i < count; i++) {
        const uint8_t* packet = &bytes[i * size];
        const int pid = pid_of(packet), counter = packet[3] & 15;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "BUF: %02x %02x %02x %02x, PID %d, SIZE: %zu \n", packet[0], packet[1], packet[2],
               packet[3], pid, size);
        // The counter goes up only in packets with a payload (flag 0x10), and null packets don't
        // keep one, so these would give false errors.
        if (pid < FIRST_FREE_PID || pid == NULL_PID || !(packet[3] & 0x10)) continue;
        // try_emplace() supplies -1 for a PID not met before, and its first packet counts as good.
        // After 15 comes 0: (15 + 1) % 16. A packet that repeats the counter of the one before
        // counts as bad.
        const int last = std::exchange(counters.try_emplace(pid, -1).first->second, counter);
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "PID %d, COMPARE CC %d AND LAST_CC %d\n", pid, counter, last);
        ++(last < 0 || counter == (last + 1) % 16 ? good : bad);
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "GOOD CC: %d, BAD CC: %d\n", good, bad);
    // A tie is enough, so a run of nothing but null packets, with 0 good and 0 bad, passes on its
    // sync bytes alone.
    return count >= FEWEST_PACKETS && good >= bad;
}

// All that is remembered of one PID. It lasts over seeks: jump() clears only what was half read
// and keeps the track, the listed type and the descriptors.
struct ts_pid_t {
    track* stream = nullptr;
    track* receiver = nullptr;  // of the present PES packet: that, or the core within it
    es_type listed = ES_NONE;   // what the last table said that it holds
    bool is_table = false;
    ts_section_t section;
    int descriptors_of = 0;  // the program whose MPEG-4 descriptors it brings
    std::optional<mp4_sl_config_t> sl;
    bool is_synced = false;       // the start of the PES packet was seen
    std::vector<uint8_t> header;  // of one that doesn't fit into a packet
    int payload_size = -1;        // still to come; -1: up to the next start
};

// Each call of next_piece() uses up at most one packet. Packets of tables feed take_section(),
// which updates programs_ and the tracks; others go through start_unit() or continue the unit
// begun there. Pieces point into window_ or long_header_ and own nothing. find_packets() has to
// run first, as it gives pids_ its size and sets packet_size_.
class transport_reader : public multiplex {
  public:
    using multiplex::multiplex;
    bool find_packets();

  private:
    found next_piece(piece& next) override;
    void jump(int64_t position) override;
    listing track_list() const override;
    int64_t survey_size() const override { return std::max(ts_probe, 0); }
    int wanted_program() const override { return ts_prog; }
    int slot_for(const track& track) const override;
    void report_tracks() const override;
    void report_added(const track& track) const override;
    void report_switch(const track& track) const override;
    int own_control(int command, void* argument) override;

    ts_pid_t& state_of(int pid);
    void find_sync();
    void read_clock(int pid, byte_reader field);
    void take_section(int pid, byte_span section);
    void take_program(int number);
    track* moved_track(int number, const ts_pmt_es_t& listed);
    bool start_unit(int pid, ts_pid_t& state, piece& next);
    track* track_for(int pid, ts_pid_t& state, const pes_header& header, byte_span payload);

    size_t packet_size_ = TS_PACKET_SIZE;
    // True while a packet is expected right at the read position. When it is false, next_piece()
    // searches before it reads.
    bool in_step_ = false;
    // Indexed by PID. An entry stays null until state_of() is asked for it, and used_pids_ lists
    // those that exist, so that jump() needn't walk through all 8192.
    std::vector<std::unique_ptr<ts_pid_t>> pids_;
    std::vector<ts_pid_t*> used_pids_;
    ts_programs programs_;
    std::vector<uint8_t> long_header_;  // what the last piece points into, when its header came in parts
};

bool transport_reader::find_packets() {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for MPEG-TS...\n");
    pids_.resize(PIDS);
    // Room for 32 packets of the largest framing: 32 * 204 = 6528 bytes.
    constexpr size_t RUN = CHECKED_PACKETS * 204;
    if (peek_for_check(window_, demuxer_.stream, RUN).size() < FEWEST_PACKETS * TS_PACKET_SIZE) {
        mp_msg(MSGT_DEMUX, MSGL_V, "COULDN'T READ ENOUGH DATA, EXITING TS_CHECK\n");
        return false;
    }
    size_t at = 0;
    // The first round tries the offsets below 204 with a short read of 204 + 6528 bytes. The
    // second reads further and goes on from 204, since at is kept between the rounds.
    for (const size_t latest : {size_t(204), LATEST_FIRST_SYNC}) {  // nearly all begin at once
        const byte_span bytes = peek_for_check(window_, demuxer_.stream, latest + RUN);
        for (; (at = find_sync_byte(bytes, at)) < std::min(latest, bytes.size()); at++) {
            // The first size that fits wins, so the plain 188 is tried before the others.
            for (const size_t size : framings) {
                if (!are_packets(bytes.subspan(at), size)) continue;
                packet_size_ = size;
                mp_msg(MSGT_DEMUX, MSGL_V, "TRIED UP TO POSITION %zu, FOUND %x, packet_size= %zu, SEEMS A TS? %d\n", at,
                       SYNC, size, 1);
                // The offset isn't kept: in_step_ is still false, so next_piece() will look for
                // the first packet by itself.
                return true;
            }
        }
        at = std::min(at, latest);
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "THIS DOESN'T LOOK LIKE AN MPEG-TS FILE!\n");
    return false;
}

// Makes the entry on first use. PID 0 is a table from the start, because the PAT that names all
// the others comes there. References stay valid while more entries are made, as each has its own
// allocation.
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
        // The next bytes come from another place. Without this, a kept header or section would be
        // joined with bytes that don't belong to it, and the rest of a cut unit would be handed
        // on.
        state->is_synced = false;
        state->header.clear();
        state->section.forget_part();
    }
}

// The sync byte is common in payloads: it counts when the next packets have theirs too.
void transport_reader::find_sync() {
    if (traces_) mp_msg(MSGT_DEMUX, MSGL_DBG3, "TS_SYNC \n");
    // Four packets are enough: with a size of 188 the last offset tried is 187, and its third sync
    // byte would be at 187 + 376 = 563, below 752.
    const byte_span bytes = window_.peek(4 * packet_size_);
    // Places behind the end of the data count as good, so that the last packets of a file can
    // still be found.
    const auto holds = [&](size_t at) { return at >= bytes.size() || bytes[at] == SYNC; };
    size_t at = 0;
    while ((at = find_sync_byte(bytes, at)) < packet_size_ && at < bytes.size()) {
        // A byte 0x47 within the time of a 192-byte packet can pass this test too. Then a sync
        // byte four or three bytes later that also passes is taken instead.
        in_step_ = holds(at + packet_size_) && holds(at + 2 * packet_size_);
        // The times in front of packets change slowly, and may have the same byte for long.
        if (in_step_ && packet_size_ == 192 && at + 4 + 2 * packet_size_ < bytes.size())
            for (size_t later = at + 4; later > at + 2; later--)
                if (holds(later) && holds(later + packet_size_) && holds(later + 2 * packet_size_)) at = later;
        if (in_step_) break;
        at++;
    }
    // Moves onto the sync byte found, or past the bytes that were searched in vain, so that the
    // next call makes progress.
    window_.skip(at);
}

void transport_reader::read_clock(int pid, byte_reader field) {
    // The first byte of the field holds flags; 0x10 says that a clock follows.
    if (!(field.u8() & 0x10)) return;
    const auto program = programs_.find(program_);
    // Six bytes: 33 bits that count at 90 kHz, 6 unused bits, and 9 bits that count up to 300 at
    // 27 MHz. A count of 90000 with a rest of 0 gives 27,000,000 / 27e6, one second.
    const uint64_t clock = field.be(6);
    // Each program may run on a clock of its own, so only the PID that the present program names
    // for it is heard.
    if (!field.failed() && program != programs_.end() && program->second.PCR_PID == pid)
        demuxer_.reference_clock = double((clock >> 15) * 300 + (clock & 0x1FF)) / 27e6;
}

// Stations move their streams to other PIDs at times, as for regional news. Then what is listed now goes on with the
// track of what is missing.
track* transport_reader::moved_track(int number, const ts_pmt_es_t& listed) {
    // A track counts as listed when any PID in the program's present list leads to it. As soon as
    // take_program() has given a missing track to a new PID, this holds for it, so a second new
    // PID can't take the same one.
    const auto is_listed = [&](const track* track) {
        return std::ranges::any_of(programs_[number].es,
                                   [&](const ts_pmt_es_t& other) { return state_of(other.pid).stream == track; });
    };
    track* moved = nullptr;
    // The first missing track of the same type is taken, and replaced only by one whose language
    // fits when its own doesn't. With "deu" and "eng" missing and "eng" listed now, "deu" is
    // picked first and then gives way to "eng".
    for (const auto& track : tracks_)
        if (track->sh && track->program == number && track->type == listed.type && !is_listed(track.get()) &&
            (!moved || (moved->lang != listed.lang && track->lang == listed.lang)))
            moved = track.get();
    return moved;
}

// Runs again whenever a table is repeated. A track that already has its sh can only change its
// type here; the others take over language, setup and type afresh each time.
void transport_reader::take_program(int number) {
    const ts_pmt_t& program = programs_[number];
    for (const ts_pmt_es_t& listed : program.es) {
        ts_pid_t& state = state_of(listed.pid);
        if (listed.stream_type == STREAM_TYPE_SL_SECTION) state.descriptors_of = number;
        // A PID that is listed as a stream stops being a table, except for PID 0 and those that
        // bring MPEG-4 descriptors.
        state.is_table = state.descriptors_of || !listed.pid;
        if (!state.stream || !state.stream->sh || !state.stream->program)  // its list may come late
            if (track* const moved = moved_track(number, listed)) state.stream = moved;
        if (!state.stream) state.stream = &track_at(listed.pid, listed.pid);
        track& track = *state.stream;
        // The first program that lists a shared track keeps it, unless the one asked for with
        // ts_prog lists it too.
        if (!track.program || number == ts_prog) track.program = number;
        track.programs.insert(number);
        const es_type before = std::exchange(state.listed, listed.type);
        if (track.sh) {
            track.sh->programs = track.programs;
            const es_kind kind = traits_of(listed.type).kind;
            // Compares with the last table and not with the track, so a repeated table can't undo
            // a type that was found in the stream itself. Only a change between two listed types
            // of the same kind goes on, and never for subtitles.
            if (!before || before == listed.type || kind != track.kind() || kind == es_kind::subtitle) continue;
            change_type(track, listed.type);
            track.type_is_certain = is_certain(listed.type);
            continue;
        }
        track.lang = listed.lang;
        track.setup = listed.setup;
        // A type already learned from data that has arrived is kept. One that the table doesn't
        // know (ES_NONE) replaces nothing.
        if (listed.type && !(track.seen && track.type)) track.type = listed.type;
        track.type_is_certain = is_certain(listed.type);
        // An MPEG-4 descriptor says more than the stream type in the table, so it comes last and
        // overrides type and setup.
        if (const auto described = program.mp4es.find(listed.mp4_es_id); described != program.mp4es.end()) {
            track.type = described->second.object_type;
            track.setup = described->second.setup;
            state.sl = described->second.sl;
            // ES_AVC goes with a configuration record, whose first byte is its version, 1. Without
            // one the stream is taken as plain ES_H264.
            if (track.type == ES_AVC && (track.setup.empty() || track.setup[0] != 1)) track.type = ES_H264;
            mp_msg(MSGT_DEMUX, MSGL_V, "EXTRADATA: %p, alloc=%zu, len=%zu\n", static_cast<void*>(track.setup.data()),
                   track.setup.capacity(), track.setup.size());
        } else if (listed.stream_type == STREAM_TYPE_SL_PES) {
            track.kind_by_id = es_kind::video;  // or sound: it is to be played, so we must learn what it is
        }
    }
}

void transport_reader::take_section(int pid, byte_span section) {
    // This has to be asked first: such a PID isn't 0 either, and its sections would otherwise go
    // to the parser for PMTs.
    if (const int number = state_of(pid).descriptors_of) {
        parse_sl_section(section, programs_[number]);
        take_program(number);
    } else if (pid) {
        // A result of 0 means that there is no program to update.
        if (const int number = parse_pmt(section, pid, programs_)) take_program(number);
    } else {
        parse_pat(section, programs_);
        for (const auto& [number, program] : programs_) {
            // Makes the entry for the PMT's PID if there is none, so that its packets are
            // collected as sections from now on. A PID whose track is already in use stays a
            // stream.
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
    // The tests below look at bytes up to the eighth.
    if (payload.size() < 8) return;
    const es_type sound = identify_audio(payload, true);
    if (sound == ES_AC3 || sound == ES_EAC3 || sound == ES_DTS) track.type = sound;
    // In TrueHD four bytes come before the sync word. The shift drops its last bit, so both
    // 0xF8726FBA and 0xF8726FBB match, and that bit then tells the two formats apart. A match
    // overrides the guess from identify_audio().
    const uint32_t major_sync = byte_reader(payload.subspan(4)).be32();
    if (major_sync >> 1 == 0xF8726FBA >> 1) {
        track.type = major_sync & 1 ? ES_FOREIGN : ES_TRUEHD;  // or its forerunner on audio discs
        track.type_is_certain = true;
    }
    // The patterns that follow are short and could turn up by chance, so they count only at an
    // aligned start and when nothing better was found.
    if (!aligned || track.type) return;
    // The order matters: 0x20 is also the first of the DVD subtitle ids (0x20 to 0x3F), so the
    // longer DVB pattern has to be tried before them.
    if (payload[0] == 0x20 && payload[1] == 0 && payload[2] == 0x0F)
        track.type = TS_SPU_DVB;
    else if (payload[0] >> 5 == 1)
        track.type = TS_SPU_DVD;
    else if (payload[0] >> 3 == 0x10 && payload[4] == 0x0B && payload[5] == 0x77)
        track.type = ES_AC3;
    else if (payload[0] >> 4 == 0xA && payload[6] == 0x80) {
        track.type = ES_LPCM;
        track.type_is_certain = true;
        // Bytes 4 to 6 describe the samples. They are kept here because private_header_size() has
        // all seven bytes cut off before the data is handed on.
        track.setup.assign(payload.begin() + 4, payload.begin() + 7);
    }
}

// How many bytes to drop in front of the data. AC-3 has four only if an id from 0x80 to 0x87 is
// followed by the sync word 0B 77 at byte 4; otherwise it starts at once. The result can exceed a
// short payload, so start_unit() limits it.
size_t private_header_size(es_type type, byte_span payload) {
    if (type == ES_AC3)
        return payload.size() > 6 && payload[0] >> 3 == 0x10 && payload[4] == 0x0B && payload[5] == 0x77 ? 4 : 0;
    return type == TS_SPU_DVB ? 2 : type == TS_SPU_DVD ? 1 : type == ES_LPCM ? 7 : 0;
}

// Null for a packet that isn't wanted.
track* transport_reader::track_for(int pid, ts_pid_t& state, const pes_header& header, byte_span payload) {
    const int id = header.stream_id, substream = id == EXTENDED ? header.substream_id : -1;
    if (substream >= 0) mp_msg(MSGT_IDENTIFY, MSGL_V, "SUBSTREAM_ID=%d (0x%02X)\n", substream, substream);
    const bool is_picture = state.stream && state.stream->kind() == es_kind::video;
    // With -1 every substream is welcome. This comes before track_at(), so that an unwanted
    // substream doesn't create a track, and pictures are exempt because the choice concerns sound.
    if (id == EXTENDED && !is_picture && audio_substream_id != -1 && substream != audio_substream_id) return nullptr;
    if (!state.stream) state.stream = &track_at(pid, pid);
    track& track = *state.stream;
    // Without a type the stream id gives at least the kind: 0xE0 to 0xEF for video, 0xC0 to 0xDF
    // for sound. So 0xC0 >> 5 is 6.
    if (!track.type) {
        if (id >> 4 == 0xE) track.kind_by_id = es_kind::video;
        if (id >> 5 == 6) track.kind_by_id = es_kind::audio;
        if (id == PRIVATE_1) guess_private_type(track, payload, header.aligned);
        if (substream == TRUEHD_SUBSTREAM) track.type = ES_TRUEHD;
    }
    // From here on it is a TrueHD track with a substream other than its own: the core, or
    // something to drop.
    if (track.type != ES_TRUEHD || substream < 0 || substream == TRUEHD_SUBSTREAM) return &track;
    if (substream != CORE_SUBSTREAM) return nullptr;
    // The core alone is asked for, so it takes over the PID's own track instead of getting a
    // second one. Once that track has its sh, the type can't change any more and the core is
    // dropped.
    if (audio_substream_id == CORE_SUBSTREAM) {  // all that will come of it
        if (!track.sh) track.type = ES_AC3;
        return track.sh ? nullptr : &track;
    }
    // Real PIDs end at 8191, so the raised id can't meet one: PID 4352 has its core at 12544. The
    // type is written mpeg::track because the variable above hides its name.
    mpeg::track& core = track_at(pid + CORE_ID, pid + CORE_ID);
    // Only the first packet of the core copies program and language; the tables list no PID for
    // it.
    if (!core.type) {
        core.type = ES_AC3;
        core.program = track.program;
        core.programs = track.programs;
        core.lang = track.lang;
    }
    return &core;
}

void trace_pes_header(byte_span bytes, const pes_header& header) {
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "IS_START\npes_parse2(%p, %zu): \n", static_cast<const void*>(bytes.data()),
           bytes.size());
    // The messages below read up to bytes[8].
    if (bytes.size() < 9) return mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: packet too short: %d, exit\n", 0);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: HEADER %02x %02x %02x %02x\n", bytes[0], bytes[1], bytes[2], bytes[3]);
    if (header.fault == pes_fault::no_start_code)
        return mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: error HEADER %02x %02x %02x (should be 0x000001) \n",
                      bytes[0], bytes[1], bytes[2]);
    if (header.fault != pes_fault::none)
        return mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_ts: illegal value for PES_header_data_length (0x%02x)\n", bytes[8]);
    const byte_span payload = bytes.subspan(size_t(header.size));
    if (header.size == 6) mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: unknown packet, id: %x\n", header.stream_id);
    if (header.stream_id >> 4 == 0xE) mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: M2V size %zu\n", payload.size());
    if (header.stream_id == PRIVATE_1 && payload.size() >= 8)
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "pes_parse2: audio buf = %02X %02X %02X %02X %02X %02X %02X %02X, 80: %d\n",
               payload[0], payload[1], payload[2], payload[3], payload[4], payload[5], payload[6], payload[7],
               payload[0] & 0x80);
}

void trace_unit(const track& track, int stream_id, size_t skipped, int payload_size, byte_span bytes) {
    if (stream_id == PRIVATE_1 && track.type == ES_AC3)
        mp_msg(MSGT_DEMUX, MSGL_DBG2, skipped ? "A52 WITH HEADER\n" : "A52 RAW OR SYNCWORD\n");
    if (stream_id == PRIVATE_1 && !track.type) mp_msg(MSGT_DEMUX, MSGL_DBG2, "PES_PRIVATE1\n");
    if (stream_id == SL_PACKETIZED) mp_msg(MSGT_DEMUX, MSGL_DBG2, "L=%zu, TYPE=%x\n", skipped, track.type);
    // An open size of -1 is shown as 0.
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "ts_parse, NEW pid=%d, PSIZE: %u, type=%X, start=%p, len=%zu\n", track.id,
           unsigned(std::max(payload_size, 0)), track.type, static_cast<const void*>(bytes.data()), bytes.size());
}

// Takes the PES header off the piece. False when there is nothing to hand on yet, or at all.
bool transport_reader::start_unit(int pid, ts_pid_t& state, piece& next) {
    // Every early return below leaves the PID out of step, so next_piece() ignores its packets up
    // to the next start.
    state.is_synced = false;
    // An earlier packet ended within the header. Its bytes and the new ones are joined in
    // long_header_, which must outlive this call because the piece points into it. The exchange
    // also empties state.header, which shows next_piece() that no header is pending.
    if (!state.header.empty()) {
        long_header_ = std::exchange(state.header, {});
        long_header_.insert(long_header_.end(), next.bytes.begin(), next.bytes.end());
        next.bytes = long_header_;
    }
    const pes_header header = parse_pes_header(next.bytes);
    if (traces_) trace_pes_header(next.bytes, header);
    // Keeps the bytes for the next packet of this PID, which comes back here although it has no
    // start flag. Once there are as many bytes as the longest header has, it is given up.
    if (header.fault == pes_fault::too_short && next.bytes.size() < PES_LONGEST_HEADER)
        state.header.assign(next.bytes.begin(), next.bytes.end());
    // A size of 6 is only start code, id and length, a packet without times or flags that isn't
    // played.
    if (header.fault != pes_fault::none || header.size == 6) return false;
    const int id = header.stream_id;
    const byte_span payload = next.bytes.subspan(size_t(header.size));
    state.receiver = track_for(pid, state, header, payload);
    if (!state.receiver) return false;
    const track& track = *state.receiver;

    next.starts = true;
    next.pts = header.pts;
    next.dts = header.dts;
    size_t skipped = id == PRIVATE_1 ? private_header_size(track.type, payload) : 0;
    const bool has_sl_header = id == SL_PACKETIZED && state.sl;
    // If this fails, the whole payload is handed on with the times of the PES header.
    const auto sl = has_sl_header ? mp4_parse_sl_packet(*state.sl, payload) : std::nullopt;
    if (has_sl_header && !sl)
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "pes_parse2: couldn't parse SL header, passing along full PES payload\n");
    if (sl) {
        skipped = sl->size;
        next.starts = sl->starts_unit;
        // PES times have 33 bits, so the time from the SL header is wrapped at 2^33 as well to
        // stay comparable.
        if (sl->pts) next.pts = std::llround(std::fmod(*sl->pts * PES_CLOCK, 0x1p33));
    }
    // The payload in this packet may be shorter than its private header, and subspan() must not go
    // past the end.
    skipped = std::min(skipped, payload.size());
    next.bytes = payload.subspan(skipped);
    // Some writers let the length of a large picture overflow.
    const bool bounded = header.packet_length && track.kind() != es_kind::video;
    // What was skipped no longer counts: 1000 bytes less a header of 4 leave 996. The limit at 0
    // matters, since a negative size would mean an open end.
    state.payload_size = bounded ? std::max(header.payload_size() - int(skipped), 0) : -1;
    if (sl && sl->unit_size && int64_t(sl->unit_size) < header.payload_size() - int64_t(skipped))
        state.payload_size = int(sl->unit_size);
    if (traces_) trace_unit(track, id, skipped, state.payload_size, next.bytes);
    return state.is_synced = true;
}

multiplex::found transport_reader::next_piece(piece& next) {
    const byte_span bytes = window_.peek(packet_size_);
    // The read position is on the sync byte, so with 192-byte packets the last four bytes are the
    // time of the next one. The final packet of a file lacks them, hence only 188 are needed.
    if (bytes.size() < TS_PACKET_SIZE) {
        if (traces_ && bytes.size() > 4)
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "\r\nts_parse() couldn't read enough data: %zu < %zu\r\n", bytes.size() - 4,
                   TS_PACKET_SIZE - 4);
        return found::end;
    }
    in_step_ &= bytes[0] == SYNC;
    // Nothing is used up yet except by the search; the packet found is read by the next call.
    if (!in_step_) {
        find_sync();
        return found::nothing_yet;
    }
    window_.skip(packet_size_);
    const int pid = pid_of(bytes.data());
    // In a damaged packet the start flag isn't believed, even if ts_keep_broken lets its payload
    // through.
    const bool broken = bytes[1] & 0x80, starts = bytes[1] & 0x40 && !broken;
    if ((broken && !ts_keep_broken) || pid == NULL_PID || (pid > 0 && pid < FIRST_FREE_PID)) return found::nothing_yet;
    size_t begin = 4;
    if (bytes[3] & 0x20) {
        // The extra field has its length in byte 4 and begins behind it. A length of 7 puts the
        // payload at byte 12 and leaves 176 bytes; 183 fills the packet up, but can still bring a
        // clock.
        begin += 1 + bytes[4];
        if (begin <= TS_PACKET_SIZE) read_clock(pid, byte_reader(bytes.subspan(5, bytes[4])));
    }
    // Stops for a packet without payload, and for one of a PID not met before that doesn't start a
    // unit, as its beginning is missing.
    if (!(bytes[3] & 0x10) || begin >= TS_PACKET_SIZE || (!starts && !pids_[size_t(pid)])) return found::nothing_yet;

    ts_pid_t& state = state_of(pid);
    // Ends at byte 188, which leaves out error correction or the time of the next packet.
    next = {.bytes = bytes.subspan(begin, TS_PACKET_SIZE - begin), .starts = false};
    if (state.is_table) {
        state.section.collect(next.bytes, starts, [&](byte_span section) { take_section(pid, section); });
        return found::nothing_yet;
    }
    // A new start means that the rest of the old header is lost. Left in place, it would be put in
    // front of the new one.
    if (starts) state.header.clear();
    // A start or a pending header goes through start_unit(); anything else is handed on only
    // within a unit whose start was seen.
    if (starts || !state.header.empty() ? !start_unit(pid, state, next) : !state.is_synced) return found::nothing_yet;
    if (state.payload_size >= 0) {
        // Cuts off what lies behind the announced end. With 996 bytes due and 170 in this packet,
        // 826 remain; at 0 the PID falls out of step until its next start.
        next.bytes = next.bytes.first(std::min(next.bytes.size(), size_t(state.payload_size)));
        state.payload_size -= int(next.bytes.size());
        state.is_synced = state.payload_size > 0;
    }
    // With SL headers a unit may continue in the next PES packet, so the end of this one doesn't
    // end it.
    next.ends = !state.is_synced && !state.sl;
    next.of = state.receiver;
    return found::piece;
}

// A recording of one program often has the PAT of the whole channel.
multiplex::listing transport_reader::track_list() const {
    const auto is_known = [](const auto& program) { return program.second.is_known; };
    // The list is complete once the PMT of every program in the PAT has come. all_of() is true for
    // an empty list, hence the first test.
    if (!programs_.empty() && std::ranges::all_of(programs_, is_known)) return listing::complete;
    return programs_.contains(ts_prog) && !programs_.at(ts_prog).is_known ? listing::awaited : listing::none;
}

// Counts the tracks of the same kind that have their sh already, so each kind is numbered from 0
// and the third sound track gets 2.
int transport_reader::slot_for(const track& added) const {
    return int(
        std::ranges::count_if(tracks_, [&](const auto& other) { return other->sh && other->kind() == added.kind(); }));
}

void transport_reader::report_tracks() const {
    std::string video = "NO VIDEO! ", audio = "NO AUDIO! (try increasing -tsprobe)", subtitles;
    for (const auto& track : tracks_) {
        if (!track->sh) continue;
        const char* opening = track->type == ES_AVC ? "(NAL-H264, pid=" : "(pid=";
        const std::string name = traits_of(track->type).name + (opening + std::to_string(track->id)) + ")";
        if (track->sh == demuxer_.video->sh) video = "VIDEO " + name + " ";
        if (track->sh == demuxer_.audio->sh) audio = "AUDIO " + name;
        if (track->kind() == es_kind::subtitle && subtitles.empty()) subtitles = " SUB " + name + " ";
    }
    mp_msg(MSGT_DEMUXER, MSGL_INFO, "%s%s%s PROGRAM N. %d\n", video.c_str(), audio.c_str(),
           subtitles.empty() ? " NO SUBS (yet)! " : subtitles.c_str(), program_);
    // All bits set stands for no stream, printed as ffffffff.
    const auto format = [](const demux_stream_t* ds) { return ds->sh ? ds->sh->format : ~0u; };
    mp_msg(MSGT_DEMUXER, MSGL_V, "Opened TS demuxer, audio: %x(pid %d), video: %x(pid %d)...POS=%lld, PROBE=%d\n",
           format(demuxer_.audio), demuxer_.audio->id, format(demuxer_.video), demuxer_.video->id,
           static_cast<long long>(demuxer_.movi_start), ts_probe);
}

void transport_reader::report_added(const track& track) const {
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "TYPE: %x, PID: %d, PROG FOUND: %d\n", track.type, track.id, track.program);
    if (track.kind() == es_kind::subtitle) return;
    mp_msg(MSGT_DEMUX, MSGL_V, "\r\nADDED %s PID %d, type: %x stream n. %d\r\n",
           track.kind() == es_kind::video ? "VIDEO" : "AUDIO", track.id, track.type, track.slot);
    if (track.type != ES_AVC) return;
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "EXTRADATA(%zu BYTES): \n", track.setup.size());
    trace_bytes(MSGT_DEMUXER, track.setup);
}

void transport_reader::report_switch(const track& track) const {
    mp_msg(MSGT_DEMUX, MSGL_V, "\r\ndemux_ts, switched to audio pid %d, id: %d, sh: %p\r\n", track.id, track.slot,
           static_cast<void*>(track.sh));
}

int transport_reader::own_control(int command, void* argument) {
    // With fewer than two programs there is nothing to switch to.
    if (command != DEMUXER_CTRL_IDENTIFY_PROGRAM || programs_.size() < 2) return DEMUXER_CTRL_NOTIMPL;
    auto& wanted = *static_cast<demux_program_t*>(argument);
    std::vector<demux_program_t> playable;
    for (const auto& [number, program] : programs_) {
        // A value of -2 stands for no such track; the first video and the first sound track with
        // an sh replace it.
        demux_program_t tracks{number, -2, -2, -2};
        for (const ts_pmt_es_t& listed : program.es) {
            // Relies on take_program() having given each listed PID a stream.
            const track& track = *state_of(listed.pid).stream;
            if (track.sh && track.kind() == es_kind::video && tracks.vid < 0) tracks.vid = track.id;
            if (track.sh && track.kind() == es_kind::audio && tracks.aid < 0) tracks.aid = track.id;
        }
        if (tracks.vid >= 0 || tracks.aid >= 0) playable.push_back(tracks);
    }
    const bool next = wanted.progid == -1;
    // A progid of -1 asks for the next program. From 3 in the list 1, 3, 5 that is 5, and from 5
    // it wraps around to 1. upper_bound() needs playable in ascending order, as the walk through
    // programs_ has to deliver it.
    auto chosen = next ? std::ranges::upper_bound(playable, program_, {}, &demux_program_t::progid)
                       : std::ranges::find(playable, wanted.progid, &demux_program_t::progid);
    if (next && chosen == playable.end()) chosen = playable.begin();
    // Either the program isn't playable, or the only one that is plays already.
    if (chosen == playable.end() || (next && chosen->progid == program_)) return DEMUXER_CTRL_NOTIMPL;
    // The caller learns the new track ids through its argument, and read_clock() follows program_
    // from here on.
    wanted = *chosen;
    program_ = wanted.progid;
    return DEMUXER_CTRL_OK;
}

int ts_check_file_dmx(demuxer_t& demuxer) {
    return multiplex::attach<transport_reader>(demuxer).find_packets() ? DEMUXER_TYPE_MPEG_TS : 0;
}

demuxer_t* demux_open_ts(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "DEMUX OPEN, AUDIO_ID: %d, VIDEO_ID: %d, SUBTITLE_ID: %d,\n", demuxer.audio->id,
           demuxer.video->id, demuxer.sub->id);
    mp_msg(MSGT_DEMUXER, MSGL_V, "PROBING UP TO %d, PROG: %d\n", ts_probe, ts_prog);
    return multiplex::open(demuxer);
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_mpeg_ts = multiplex::row({.info = "MPEG-TS demuxer",
                                                                   .name = "mpegts",
                                                                   .shortdesc = "TS",
                                                                   .comment = "",
                                                                   .type = DEMUXER_TYPE_MPEG_TS,
                                                                   .check_file = ts_check_file_dmx,
                                                                   .open = demux_open_ts,
                                                                   .frames = video_frames::by_format,
                                                                   .chooses_tracks = true});
