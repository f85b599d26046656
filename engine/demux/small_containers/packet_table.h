// Containers without times to search for: their packets are listed, by the header or as they are met, and all reading
// and seeking goes by that list. A reader derives its private record from this.
#pragma once
#include <array>

#include "engine/demux/byte_window.h"

class packet_table {
  public:
    struct row {
        int64_t pos, size;
        double pts;
        bool is_sound;
        bool is_key = true;
        bool is_rough = false;   // its time only serves to begin with, and would jitter among the others
        bool continues = false;  // it is a further piece of the packet before
    };

    explicit packet_table(demuxer_t& demuxer)
        : demuxer_(demuxer), window_(demuxer.stream), unlisted_(stream_tell(demuxer.stream)) {}
    virtual ~packet_table() = default;

    // Lists rows until there is one of this kind; null when the first part of the file has none.
    const row* first_row(bool is_sound);
    // Ends the opening: finds the length unless the demuxer has one, and makes the table its private record.
    static demuxer_t* start(std::unique_ptr<packet_table> table);

    int fill_buffer();
    void seek(float x, int flags);

  protected:
    // Adds the rows of what stands at `unlisted_`, if any, and moves that on. False at the end.
    virtual bool list_more() { return false; }
    virtual void repack(const row&, demux_packet_t&) {}  // for payloads that decoders want otherwise

    void add(const row& packet, double seconds);
    byte_reader peek(int64_t position, size_t size);  // fewer at the end; valid until the next call

    demuxer_t& demuxer_;
    byte_window window_;
    int64_t unlisted_;
    double end_time_ = 0;         // of the rows so far
    bool has_pieces_ = false;     // some of its pictures have rows that `continue`
    bool has_later_keys_ = true;  // without them, a seek needn't list anything

  private:
    bool list();
    void find_length();
    void queue(const row& piece, demux_packet_ptr packet);

    std::vector<row> rows_;
    std::array<std::vector<size_t>, 2> keys_;  // which rows are key pictures, and key sound
    size_t next_ = 0;
    size_t first_picture_ = 0, first_sound_ = 0;  // behind a seek: rows before these are passed over
    bool sound_has_time_ = false;
    bool is_whole_ = false, length_is_guessed_ = false;
    double last_time_ = 0;
};

// The operations of such readers.
int packet_table_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
void packet_table_seek(demuxer_t& demuxer, float x, float audio_delay, int flags);
