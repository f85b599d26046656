/*
 * Walks through the metadata blocks in front of the first FLAC frame. Each has a four-byte head
 * with type and size, by which the loop hands the block to a reader or skips it. Stream facts and
 * seek points are gathered in the returned struct, while tags, chapters and pictures go straight
 * to the demuxer. The cue sheet needs the sample rate, so it yields chapters only when the stream
 * info came before it.
 */
#include "engine/demux/sound/flac_metadata.h"

#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/text.h"
#include "engine/demux/headers/vorbis_comments.h"

namespace {

enum block_type { STREAM_INFO = 0, SEEK_TABLE = 3, COMMENTS = 4, CUE_SHEET = 5, PICTURE = 6, LAST = 0x80 };
constexpr size_t STREAM_INFO_SIZE = 34, SEEK_POINT_SIZE = 18;

constexpr std::pair<const char*, const char*> renamed_keys[] = {
    {"TRACKNUMBER", "Track"}, {"DISCNUMBER", "Disc"}, {"ALBUMARTIST", "Album_Artist"}, {"DESCRIPTION", "Comment"}};

void read_stream_info(byte_reader block, flac_metadata& metadata) {
    const auto bytes = block.bytes(STREAM_INFO_SIZE);
    metadata.stream_info.assign(bytes.begin(), bytes.end());
    block = byte_reader(bytes);
    block.skip(10);  // sizes of blocks and frames
    const uint64_t fields = block.be64();
    // The 64 bits hold the rate in the top 20, then 8 for channels and sample size, and the number
    // of samples in the low 36.
    metadata.samplerate = int(fields >> 44);
    metadata.samples = int64_t(fields & 0xFFFFFFFFF);
}

void read_seek_table(byte_reader block, flac_metadata& metadata) {
    metadata.seek_table.clear();
    while (block.left() >= SEEK_POINT_SIZE) {
        const uint64_t sample = block.be64(), offset = block.be64();
        block.skip(2);
        // Placeholder points have a sample number of all ones, so the first test drops them. The
        // limits also keep both values positive as signed numbers.
        if (!(sample >> 36) && !(offset >> 48)) metadata.seek_table.push_back({int64_t(sample), int64_t(offset)});
    }
}

void read_comments(demuxer_t& demuxer, byte_reader block) {
    for (vorbis_comment_t& comment : read_vorbis_comments(demuxer, block)) {
        for (const auto& [theirs, ours] : renamed_keys)
            if (equals_ignoring_case(comment.key, theirs)) comment.key = ours;
        // Keys are compared after renaming, so a tag can join one that came under another name.
        // Two ARTIST comments "A" and "B" become "A;B", while a repeated "A" adds nothing.
        const auto known =
            std::ranges::find_if(demuxer.info, [&](auto& row) { return equals_ignoring_case(row.first, comment.key); });
        if (known == demuxer.info.end())
            demux_info_add(&demuxer, comment.key, comment.value);
        else if (known->second != comment.value)
            known->second += ";" + comment.value;  // several artists, say
    }
}

void read_cue_sheet(demuxer_t& demuxer, byte_reader block, int samplerate) {
    // Chapters that are already there win, and without a rate no time can be computed.
    if (!samplerate || !demuxer.chapters.empty()) return;
    block.skip(395);
    for (int tracks = block.u8(); tracks > 1; tracks--) {  // the last one is the disc's end
        const uint64_t sample = block.be64();
        const int number = block.u8();
        block.skip(26);
        block.skip(block.u8() * 12u);
        if (block.failed()) return;
        // Chapters start in milliseconds: sample 441000 at 44100 Hz gives 10000.
        demuxer_add_chapter(&demuxer, std::to_string(number), sample * 1000 / uint64_t(samplerate), 0);
    }
}

void read_picture(demuxer_t& demuxer, byte_reader block) {
    block.skip(4);  // what it shows
    const std::string type = block.text(block.be32());
    const std::string name = block.text(block.be32());
    block.skip(16);  // size and colours
    const auto picture = block.bytes(block.be32());
    if (!picture.empty()) demuxer_add_attachment(&demuxer, name, type, picture.data(), picture.size());
}

}  // namespace

flac_metadata read_flac_metadata(demuxer_t& demuxer, byte_window& window) {
    flac_metadata metadata;
    for (bool last = false; !last && may_wait();) {
        byte_reader head = window.read(4);
        const int type = head.u8();
        const uint32_t size = head.be24();
        if (head.failed()) break;
        last = type & LAST;
        switch (type & ~LAST) {
            case STREAM_INFO:
                // A run of zeros reads as stream info blocks of size 0. A second one therefore
                // ends the walk, with what was gathered so far.
                if (!metadata.stream_info.empty()) return metadata;  // lost in zeros
                read_stream_info(window.read(size), metadata);
                break;
            case SEEK_TABLE:
                read_seek_table(window.read(size), metadata);
                break;
            case COMMENTS:
                read_comments(demuxer, window.read(size));
                break;
            case CUE_SHEET:
                read_cue_sheet(demuxer, window.read(size), metadata.samplerate);
                break;
            case PICTURE:
                read_picture(demuxer, window.read(size));
                break;
            default:
                // Blocks of other types must still be passed over whole, or the next head would be
                // read from their middle.
                window.skip(size);
        }
    }
    return metadata;
}
