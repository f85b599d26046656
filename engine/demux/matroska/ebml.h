// EBML, which Matroska is made of: each element is an id, a size and a payload, which may be further elements.
// Readers give nothing for what can't be or isn't all there, and print no message.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/demux/chunks.h"
#include "engine/demux/matroska/element_ids.h"

namespace mkv {

struct ebml_element {
    uint32_t id;
    int64_t start, body;  // positions of its id and of its payload
    int64_t end;          // NO_END when the writer didn't know it

    uint64_t size() const { return uint64_t(end - body); }
};

std::optional<uint32_t> ebml_read_id(stream_t* stream);              // with its marker bit
std::optional<int64_t> ebml_read_length(stream_t* stream);           // NO_END for "unknown"
std::optional<ebml_element> ebml_read_element(stream_t* stream);     // both; the stream is then at the payload
bool ebml_read_skip(stream_t* stream, const ebml_element& element);  // to its end, from anywhere in it

// Payloads. The stream stands at their start.
std::optional<uint64_t> ebml_read_uint(stream_t* stream, const ebml_element& element);
std::optional<int64_t> ebml_read_int(stream_t* stream, const ebml_element& element);
std::optional<double> ebml_read_float(stream_t* stream, const ebml_element& element);  // always finite
std::optional<std::string> ebml_read_utf8(stream_t* stream, const ebml_element& element);
inline constexpr auto& ebml_read_ascii = ebml_read_utf8;  // neither checks its letters

// The DocType of a file that begins here, and in `version` what a reader must know of it.
std::optional<std::string> ebml_read_header(stream_t* stream, uint64_t& version);

// Numbers in the form of sizes, as laces have them. They fail the reader.
uint64_t ebml_read_vlen_uint(byte_reader& bytes);
int64_t ebml_read_vlen_int(byte_reader& bytes);

// The children of an element:
//     for (ebml_children children(stream, master); auto child = children.next();)
class ebml_children {
  public:
    ebml_children(stream_t* stream, const ebml_element& master)
        : stream_(stream), next_(master.body), end_(master.end) {}
    // Leaves the stream at the payload; how much of that is read doesn't matter. Nothing at the end, at a child that
    // doesn't fit, and when the engine is stopped.
    std::optional<ebml_element> next();
    bool complete() const { return next_ == end_; }

  private:
    stream_t* stream_;
    int64_t next_, end_;
};

}  // namespace mkv
