// What the readers of MPEG streams share. They have no index and no list of tracks that can be trusted, only pieces of
// elementary streams with a time now and then. A reader finds the pieces; this makes tracks and packets of them, finds
// the length and seeks.
#pragma once
#include <map>
#include <optional>

#include "engine/base/mp_msg.h"
#include "engine/demux/headers/pes_header.h"
#include "engine/demux/joined_times.h"
#include "engine/demux/mpeg/frame_cutter.h"
#include "engine/demux/seek_points.h"

namespace mpeg {

struct track {
    // Set by the reader.
    int id = 0;                          // for users
    es_type type = ES_NONE;              // none: its bytes will have to tell
    es_kind kind_by_id = es_kind::none;  // what its packets claim to be
    bool type_is_certain = false;        // else its first bytes may know better
    bool type_is_new = false;            // nothing has been seen of it yet
    int program = 0;
    std::set<int> programs;  // that one, and others that share it
    std::string lang;
    std::vector<uint8_t> setup;  // for its decoder

    sh_common_t* sh = nullptr;  // once it is announced
    int slot = -1;
    bool seen = false;
    std::vector<uint8_t> sample;  // while its type is unknown
    int64_t sampled = 0;
    double first_pts = MP_NOPTS_VALUE;
    double last_dts = MP_NOPTS_VALUE, smallest_step = 0;  // during the survey
    double shift = 0;                                     // for a program with a clock of its own
    video_traits video;

    // The payload of a PES packet, while it comes in pieces.
    std::vector<uint8_t> unit;
    double unit_pts = MP_NOPTS_VALUE;
    bool in_unit = false;
    bool fresh = true;  // nothing of it has been read since the last jump

    es_kind kind() const { return traits_of(type).kind; }
};

struct piece {
    track* of = nullptr;
    byte_span bytes;                  // valid until the next one is read
    bool starts = true, ends = true;  // a PES packet. One that doesn't tell its length is ended by the next.
    std::optional<int64_t> pts, dts;  // as in the stream
};

class multiplex {
  public:
    explicit multiplex(demuxer_t& demuxer) : demuxer_(demuxer), window_(demuxer.stream) {}
    virtual ~multiplex() = default;

    // Makes a reader the demuxer's private record.
    template <class Reader, class... Arguments>
    static Reader& attach(demuxer_t& demuxer, Arguments... arguments) {
        const auto reader = std::make_shared<Reader>(demuxer, arguments...);
        demuxer.priv.adopt(std::shared_ptr<multiplex>(reader));
        return *reader;
    }
    // Completes the descriptor of a reader whose `open` is this one, or attaches it and ends in this one.
    static constexpr demuxer_desc_t row(demuxer_desc_t own) {
        own.author = "";
        own.fill_buffer = fill_buffer;
        own.seek = seek;
        own.control = control;
        return own;
    }
    static demuxer_t* open(demuxer_t& demuxer);

  protected:
    enum class found { piece, nothing_yet, end };
    // Reads a little. Positions are those of the stream unless the reader has its own, also in movi_start and movi_end.
    virtual found next_piece(piece& next) = 0;
    found read_piece(piece& next) {
        piece_pos_ = tell();
        return next_piece(next);
    }
    virtual void jump(int64_t position) { window_.jump(position); }  // anywhere; the reader finds its next piece
    virtual int64_t tell() const { return window_.tell(); }

    enum class listing { none, awaited, complete };
    virtual listing track_list() const { return listing::none; }  // does the stream name its tracks?
    virtual int64_t survey_size() const { return 0; }             // bytes, when the user has a wish
    virtual int wanted_program() const { return 0; }
    virtual int slot_for(const track& track) const { return track.id; }
    virtual void report_tracks() const;
    virtual void report_added(const track& track) const {}
    virtual void report_switch(const track& track) const {}
    virtual bool has_one_track() const { return false; }
    virtual int own_control(int command, void* argument) { return DEMUXER_CTRL_NOTIMPL; }

    // For streams without time stamps.
    virtual double untimed_length();
    virtual seek_point untimed_place(double time);
    virtual void note_key_frame(seek_point key) {}  // its `pos` is right for a stream that is nothing but video

    track& track_at(int key, int id);              // made when it is new; `key` is the reader's business
    void change_type(track& track, es_type type);  // on its way: what comes next is in another codec
    bool select(demux_stream_t& ds, track* wanted);
    track* selected(const demux_stream_t& ds);
    double seconds_of(int64_t ticks);            // the film's time, of something in the piece read last
    void expect_time(double time, int64_t pos);  // there; it tells which of their rounds the ticks are in

    demuxer_t& demuxer_;
    read_window window_;
    std::vector<std::unique_ptr<track>> tracks_;  // in the order in which they were met
    int program_ = 0;
    const bool traces_ = mp_msg_test(MSGT_DEMUX, MSGL_DBG2);  // asked once, for messages about every packet

  private:
    static int fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
    static void seek(demuxer_t& demuxer, float x, float audio_delay, int flags);
    static int control(demuxer_t& demuxer, int command, void* argument);

    // multiplex_open.cpp
    bool start();
    void survey();
    void note_times(const piece& next);
    bool survey_is_done(double seconds) const;
    void examine(track& track, const piece& next);
    void announce(track& track);
    bool is_in_program(const track& track) const { return !program_ || track.programs.contains(program_); }
    int sound_by_language() const;
    void choose(demux_stream_t& ds, es_kind kind, int wanted);
    void find_start();
    void describe_video();

    // multiplex.cpp
    bool read_on();
    bool is_wanted(const track& track) const;
    double time_of(track& track, const piece& next);
    void note_hole(const track& track);
    void finish_unit(track& track);
    void add_sound(track& track, demux_packet_ptr packet);
    void add_picture(demux_packet_ptr frame);
    void forget_units();
    int switch_track(demux_stream_t& ds, es_kind kind, int& id);

    // joined_recordings.cpp
    std::optional<std::pair<seek_point, seek_point>> find_jump(seek_point first, seek_point last, double much);
    std::optional<seek_point> add_recording(seek_point before, seek_point behind);
    bool find_recordings();

    // multiplex_seek.cpp
    void find_length();
    void measure_growth();
    bool has_leap();
    std::optional<double> first_time_in(int64_t from, int64_t limit);
    double end_time();
    double sampled_length();
    seek_point place_before(double time);
    void restart_at(seek_point place);
    bool read_up_to(double target, double later_than, bool far);
    void seek_to(double target, double later_than);

    std::map<int, track*> by_key_;
    std::optional<frame_cutter> cutter_;  // of the selected video track
    // Put together to one file. What is read from `pos` on has times of its own; the offset makes them the film's.
    struct recording {
        int64_t pos;
        double offset;
        int64_t first_ticks;
    };
    const recording& recording_at(int64_t pos) const;
    std::vector<recording> recordings_{{0, 0, 0}};
    int64_t piece_pos_ = 0;  // where the piece read last begins

    std::optional<int64_t> last_ticks_;
    int64_t ticks_recording_ = 0;          // position of the one that they are of
    double now_ = MP_NOPTS_VALUE;          // time of the packet queued last
    bool pictures_flow_ = false;           // rather than being slides
    bool sound_was_cut_ = false;           // its next packet may begin within a frame
    std::optional<double> source_length_;  // of a source that knows time, such as a navigated disc

    // The last one of the pictures and of the sound since the last seek.
    struct pause {
        double latest = MP_NOPTS_VALUE;  // time that was read
        double start = MP_NOPTS_VALUE, end = MP_NOPTS_VALUE;
    } still_, silence_;

    enum class times {
        steady,   // they rise through the file
        jumping,  // recordings that were put together, and live streams: they are joined as they come
        absent,
    } times_ = times::steady;
    joined_times joined_;
    std::optional<double> joined_shift_;  // makes the first time behind a jump that of `restarted_`
    seek_point restarted_{0, 0};
    track* leader_ = nullptr;  // whose times `places_` has
    key_index places_;
};

}  // namespace mpeg
