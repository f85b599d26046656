// Subtitle files: from an address to a track.
#include "engine/base/mp_msg.h"
#include "engine/stream/stream.h"
#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/sub_reader.h"
#include "engine/subtitles/track.h"
#include "engine/subtitles/whole_file.h"

namespace {

// This is 104,857,600 bytes. It limits the reading as well, so a file of just this size can't be
// told from a longer one that was cut, and both are refused.
constexpr size_t largest_file = 100 << 20;

// Nothing when there is nothing to read.
std::string read_all(const std::string& path, std::shared_ptr<cancel_token> cancel, bool quiet) {
    Failure unsaid;
    const stream_ptr stream(open_stream(path, nullptr, quiet ? &unsaid : nullptr, std::move(cancel)));
    if (!stream && !quiet)
        mp_msg(MSGT_ASS, MSGL_WARN, "[ass] ass_read_file(%s): fopen failed\n", masked_url(path).c_str());
    std::string bytes = stream ? read_whole_stream(stream.get(), largest_file) : "";
    if (bytes.size() < largest_file) return bytes;
    mp_msg(MSGT_ASS, MSGL_INFO, "[ass] ass_read_file(%s): Refusing to load subtitles larger than 100M\n",
           masked_url(path).c_str());
    return {};
}

}  // namespace

std::shared_ptr<external_subtitle> load_subtitle_file(const std::string& path, double fps, const std::string& encoding,
                                                      std::shared_ptr<cancel_token> cancel, bool quiet) {
    auto result = std::make_shared<external_subtitle>();
    result->path = path;
    const std::string text = subtitle_file_text(read_all(path, std::move(cancel), quiet), path, encoding);
    if (!text.empty()) result->track = ass_read_stream(text);
    std::shared_ptr<sub_data_t> set;
    // The plain entries are needed when the text gave no track, for a dump, or for the on-screen
    // display without `ass_enabled`. Otherwise the second parsing is spared.
    if (!text.empty() && (!result->track || sub_dump_type || !ass_enabled)) set = sub_read_file(text, fps);
    // A format that ass_read_stream() doesn't take reaches the track by way of its plain entries.
    if (!result->track && set) result->track = ass_read_subdata(*set);
    if (!ass_enabled || sub_dump_type) result->set = set;
    // The track decides: without one the result is null, even when there is a set.
    if (result->track) return result;
    mp_msg(MSGT_CPLAYER, quiet ? MSGL_V : MSGL_ERR, "Cannot load subtitles '%s'.\n", masked_url(path).c_str());
    return nullptr;
}
