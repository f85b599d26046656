/*
 * Gathers a container's tracks, packets and times from two sides for comparison. The functions at
 * the top run the ffprobe command and parse the lines it prints, while opened_file opens a demuxer
 * and read_all empties one of its streams. Both sides fill probed_packet and write MP_NOPTS_VALUE
 * where ffprobe or the reader has no time.
 */
#include "tests/support/probe.h"

#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/base/text.h"

std::vector<probed_track> ffprobe(const std::string& path) {
    std::string command =
        "ffprobe -v error -fflags +genpts -of compact -show_entries 'packet=stream_index,pts_time,size,"
        "flags:stream=index,codec_type:stream_tags=language:stream_disposition=attached_pic' '" +
        path + "' 2>/dev/null";
    std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
    std::map<int, probed_track> tracks;
    char line[4096];
    while (output && fgets(line, sizeof line, output.get())) {
        // A line looks like "packet|stream_index=0|pts_time=1.5|...". The leading section name has
        // no '=' and is dropped.
        std::map<std::string, std::string> fields;
        for (const std::string& item : split(trimmed(line), '|'))
            if (size_t equals = item.find('='); equals != std::string::npos)
                fields[item.substr(0, equals)] = item.substr(equals + 1);
        // Packet lines have stream_index, stream lines have index. Either kind may come first, as
        // tracks[] makes the entry when it is missing.
        if (fields.count("stream_index")) {
            const std::string& pts = fields["pts_time"];
            tracks[std::stoi(fields["stream_index"])].packets.push_back(
                {pts == "N/A" ? MP_NOPTS_VALUE : std::stod(pts), std::stoi(fields["size"]), fields["flags"][0] == 'K'});
        } else if (fields.count("index")) {
            probed_track& track = tracks[std::stoi(fields["index"])];
            track.kind = fields["disposition:attached_pic"] == "1" ? "cover" : fields["codec_type"];
            // A missing tag reads as an empty string, so joining the two spellings gives the one
            // that is there.
            track.language = fields["tag:language"] + fields["tag:LANGUAGE"];
        }
    }
    std::vector<probed_track> result;
    for (auto& [index, track] : tracks)
        if (track.kind == "video" || track.kind == "audio" || track.kind == "subtitle")
            result.push_back(std::move(track));
    return result;
}

probed_times ffprobe_times(const std::string& path) {
    const std::string command =
        "ffprobe -v quiet -of default=nw=1 -show_entries format=start_time,duration '" + path + "'";
    std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
    probed_times times;
    for (char line[256]; output && fgets(line, sizeof line, output.get());) {
        // When the key differs or the value is "N/A", sscanf stores nothing and the default 0
        // stays.
        sscanf(line, "start_time=%lf", &times.start);
        sscanf(line, "duration=%lf", &times.length);
    }
    return times;
}

opened_file::opened_file(const std::string& path, int audio, int video, int sub)
    : opened_file(open_stream(path, nullptr, nullptr, engine_abort_token()), audio, video, sub) {}

opened_file::opened_file(stream_t* stream, int audio, int video, int sub)
    : opened_file(stream, default_load.demuxer_name, audio, video, sub) {}

opened_file::opened_file(stream_t* stream, const std::string& reader, int audio, int video, int sub) : stream_(stream) {
    // Only this object's copy of default_load is changed, so files opened later don't inherit the
    // reader.
    load_.demuxer_name = reader;
    if (stream) demuxer_ = demux_open(stream, 0, audio, video, sub, stream->url, load_);
}

opened_file::~opened_file() {
    // The demuxer goes first: stream_ and load_, which it was opened with, are destroyed only
    // after this body.
    if (demuxer_) free_demuxer(demuxer_);
}

std::vector<probed_packet> read_all(demux_stream_t* ds) {
    std::vector<probed_packet> packets;
    uint8_t* start;
    double pts;
    int size;
    while ((size = ds_get_packet_pts(ds, &start, &pts)) >= 0) packets.push_back({pts, size, bool(ds->flags & 1)});
    return packets;
}
