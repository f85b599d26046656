// The RealMedia reader. No encoder writes indexes, several rates or interleaved sound, so those files are composed.
#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/base/byte_reader.h"
#include "engine/base/demuxer_type.h"
#include "tests/support/reader_checks.h"

namespace {

INSTANTIATE_TEST_SUITE_P(
    Real, Reader,
    testing::Values(reader_case{
        .file = "containers/film.rm", .reader = "real", .chosen = true, .audio = packets_are::same_bytes}),
    reader_case_name);

// The size of a chunk counts its own head: 4 bytes of name, 4 of size and 2 of version.
byte_composer chunk(const char* name, const byte_composer& body) {
    return bytes().text(name).be32(body.size() + 10).be16(0).add(body);
}

// The bitrate goes into the average field, behind a maximum of 0. The duration is 10,000 ms. The
// length of the MIME type has a single byte, so the type must stay below 256 characters.
byte_composer stream_chunk(int number, int bitrate, std::string_view mime, const byte_composer& own) {
    return chunk("MDPR", bytes()
                             .be16(number)
                             .be32(0)
                             .be32(bitrate)
                             .fill(16)
                             .be32(10'000)
                             .u8(0)
                             .u8(mime.size())
                             .text(mime)
                             .be32(own.size())
                             .add(own));
}

byte_composer video_stream(int number, int bitrate = 0, const char* codec = "RV40") {
    // The picture is 64 x 48, and the rate is a fixed-point number with 16 bits of fraction: 25 <<
    // 16 is 25 a second.
    return stream_chunk(number, bitrate, "video/x-pn-realvideo",
                        bytes().be32(0).text("VIDO").text(codec).be16(64).be16(48).fill(6).be32(25 << 16).fill(8));
}

// Blocks of two rows of four bytes, in pieces of two.
byte_composer sound_stream(int number, int piece, const char* packing, const byte_composer& extra = {}) {
    return stream_chunk(number, 0, "audio/x-pn-realaudio",
                        bytes()
                            .text(".ra\xFD")
                            .be16(5)
                            .fill(34)
                            .be16(2)
                            .be16(4)
                            .be16(piece)
                            .fill(8)
                            .be16(8000)
                            .be16(0)
                            .be16(16)
                            .be16(1)
                            .text(packing)
                            .fill(4)
                            .be32(extra.size())
                            .add(extra));
}

// The packing is two names of four letters: genr for how the rows are interleaved, cook for the
// codec. A piece of 0 makes a stream that cannot be cut.
byte_composer cook_stream(int number, int piece = 2) {
    return sound_stream(number, piece, "genrcook");
}

byte_composer head(uint32_t index_offset = 0) {
    return chunk(".RMF", bytes().fill(8)).add(chunk("PROP", bytes().fill(28).be32(index_offset).fill(8)));
}

// Packets start 18 bytes into the chunk: 10 of head and 8 of fields. Positions computed in the
// tests count on that.
byte_composer data_chunk(const byte_composer& packets) {
    return chunk("DATA", bytes().fill(8).add(packets));
}

// The length includes the 12 bytes of the packet's own head, and flag 2 marks a key.
byte_composer packet(int stream, uint32_t time, bool key, const byte_composer& payload) {
    return bytes().be16(0).be16(payload.size() + 12).be16(stream).be32(time).be16(key ? 2 : 0).add(payload);
}

// The frame's type is in the top bits and its time in 13 bits above the lowest six. The time
// therefore wraps at 8192 ms: 9000 is stored as 808. The mark is one more byte, by which a test
// can tell which stream a picture came from.
byte_composer picture(int type, uint32_t time, uint8_t mark = 0) {  // a block that is a whole frame
    return bytes().be16(0x4000).be32(uint32_t(type) << 29 | time % 8192 << 6).u8(mark);
}

byte_composer pictures(int stream) {  // one a second, every other one a key
    byte_composer result;
    // The ten packets have the same size, which lets a test work out where each one starts.
    for (uint32_t time = 0; time < 10'000; time += 1000)
        result.add(packet(stream, time, time % 2000 == 0, picture(time % 2000 ? 2 : 0, time, uint8_t(stream))));
    return result;
}

byte_composer sound(int stream) {  // a block every three seconds
    byte_composer result;
    // A block is two packets: a key with the row 0 1 2 3 and 1.5 seconds later one with 4 5 6 7.
    // Each carries three more bytes that are not part of the row.
    for (uint32_t time = 0; time < 12'000; time += 1500)
        result.add(packet(stream, time, time % 3000 == 0, bytes().counting(4, time % 3000 ? 4 : 0).fill(3)));
    return result;
}

// At the end of the stream the result is empty. Otherwise the bytes are copied, as the buffer
// belongs to the stream.
byte_composer next_bytes(demux_stream_t* ds) {
    return ds_fill_buffer(ds) ? byte_composer(ds->buffer, ds->buffer + ds->buffer_size) : bytes();
}

double time_after_seek(const opened_file& file, float time, demux_stream_t* ds) {
    demux_seek(file, time, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    // An ended stream gives -1, which matches none of the times expected below.
    return ds_fill_buffer(ds) ? ds->pts : -1;
}

TEST(RealMedia, JoinsThePiecesOfAFrame) {
    const auto piece = [](int kind, int offset, const char* text) {
        // 0x4009 is the whole frame's length, 9, and 0x4000 marks the short form of a number. Kind
        // 0 is a piece with its offset from the start; kind 2 is the last one, whose offset counts
        // from the end.
        return packet(0, 0, true, bytes().u8(kind << 6).u8(1).be16(0x4009).be16(0x4000 | offset).u8(7).text(text));
    };
    const auto packets = data_chunk(piece(0, 0, "abcd").add(piece(0, 4, "efg")).add(piece(2, 2, "HI")));
    const opened_file file(head().add(video_stream(0)).add(packets).stream(), "real");
    // The packet begins with the number of pieces less one, then a pair for each piece with its
    // offset. HI is 2 from the end of 9 bytes, hence at 7.
    EXPECT_EQ(next_bytes(file->video), bytes().u8(2).le32(1).le32(0).le32(1).le32(4).le32(1).le32(7).text("abcdefgHI"));
    const opened_file older(head().add(video_stream(0, 0, "RV30")).add(packets).stream(), "real");
    // From the same packets the RV30 stream leaves out efg, so the count falls to 1 and HI moves
    // up to offset 4.
    EXPECT_EQ(next_bytes(older->video), bytes().u8(1).le32(1).le32(0).le32(1).le32(4).text("abcdHI")) << "a marked one";
}

TEST(RealMedia, StampsFramesWithWhenTheyAreShown) {
    // The packets are stamped 0, 1 and 40, but the pictures inside say 0, 80 and 40. The second is
    // shown after the third, and the times must follow the pictures.
    const auto packets = packet(0, 0, true, picture(0, 0))
                             .add(packet(0, 1, false, picture(2, 80)))
                             .add(packet(0, 40, false, picture(3, 40)));
    const opened_file file(head().add(video_stream(0)).add(data_chunk(packets)).stream(), "real");
    std::vector<long> times;
    // Rounded to whole milliseconds, so that the comparison does not hang on floating-point noise.
    for (const auto& frame : read_all(file->video)) times.push_back(std::lround(frame.pts * 1000));
    EXPECT_EQ(times, (std::vector<long>{0, 80, 40}));
}

TEST(RealMedia, SeeksWithAnIndexThatLoopsOrLies) {
    // The first packet lies behind the headers and the 18 bytes that open the data chunk; end is
    // where the index goes.
    const auto before = head().add(video_stream(0)).size() + 18, each = pictures(0).size() / 10,
               end = before + 10 * each;
    // With 0 the index tells the truth; with 5 each of its positions points into the middle of a
    // packet.
    for (const size_t error : {0, 5}) {
        // The index claims a hundred million entries but holds three, and names itself as the next
        // index. Trusting either number would mean an endless loop or a huge allocation.
        auto index = bytes().be32(100'000'000).be16(0).be32(end);
        for (size_t i : {0, 4, 8}) index.be16(0).be32(i * 1000).be32(before + i * each + error).be32(0);
        const auto whole =
            head(uint32_t(end)).add(video_stream(0)).add(data_chunk(pictures(0))).add(chunk("INDX", index));
        const opened_file file(whole.stream(), "real");
        // The true index has entries for 0, 4 and 8 seconds, so a seek to 7 lands on 4. With the
        // false one the reader has to look at the packets themselves and finds the nearer key at
        // 6.
        EXPECT_EQ(time_after_seek(file, 7, file->video), error ? 6 : 4);
        expect_damage_ends(whole, "real");
    }
}

// Ten seconds with a picture of 5000 bytes every 10 ms and a key each half second, with no index.
// The file is read from disk but passed off as remote, and its two stream functions are wrapped to
// count what a server would have to do.
TEST(RealMedia, AsksAServerOnlyForTheNeighbourhoodOfAPlace) {
    byte_composer packets;
    for (uint32_t time = 0; time < 10'000; time += 10) {
        packets.add(packet(0, time, time % 500 == 0, picture(time % 500 ? 2 : 0, time).fill(5000)));
        if (time % 250 == 0) packets.add(packet(1, time, time % 500 == 0, bytes().fill(7)));
    }
    const std::string path = testing::TempDir() + "/no_index.rm";
    const auto whole = head().add(video_stream(0)).add(cook_stream(1)).add(data_chunk(packets));
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(whole.data()), std::ssize(whole));
    // These are static because the wrappers replace plain function pointers, so the lambdas cannot
    // capture anything.
    static int64_t fetched;
    static decltype(stream_t::fill_buffer) fetch;
    const stream_info_t server{.remote = true};
    stream_t* stream = open_stream(path);
    ASSERT_TRUE(stream);
    stream->info = &server;
    // exchange hands back the original function, which the wrapper still calls for the actual
    // bytes.
    fetch = std::exchange(stream->fill_buffer, [](stream_t& source, uint8_t* buffer, int size) {
        fetched += size;
        return fetch(source, buffer, size);
    });
    static int ways_back;
    static decltype(stream_t::seek) jump;
    jump = std::exchange(stream->seek, [](stream_t& source, int64_t position) {
        // The comparison has to come before the jump, while stream_tell still gives the old
        // position.
        ways_back += position < stream_tell(&source);
        return jump(source, position);
    });
    const opened_file file(stream, "real");
    ASSERT_TRUE(file);
    // Opening the file may already have jumped back, and that is not to be counted.
    ways_back = 0;
    EXPECT_EQ(time_after_seek(file, 1.2f, file->video), 1);
    EXPECT_LT(ways_back, 6) << "what is near costs less to read than to search";
    for (const float place : {7.2f, 3.6f, 9.9f, 5.4f}) {  // by what was read behind one, no other may be missed
        fetched = 0;
        // Keys are half a second apart, so the place is rounded down to a half: 7.2 gives 7 and
        // 3.6 gives 3.5. The sound must start at the same time.
        EXPECT_EQ(time_after_seek(file, place, file->video), std::floor(place * 2) / 2);
        ASSERT_TRUE(ds_fill_buffer(file->audio));
        EXPECT_EQ(file->audio->pts, std::floor(place * 2) / 2);
        EXPECT_LT(fetched, 2 << 20) << place << ": there are 5 MB";
    }
    std::filesystem::remove(path);
}

TEST(RealMedia, PlaysTheBestOfSeveralRates) {
    // The logical streams list the position of each data chunk, and these positions depend on the
    // length of the headers. So the headers are built once with 0 just to be measured; the fields
    // have a fixed width, and the second build is equally long.
    const auto headers = [](size_t first) {
        const size_t size = data_chunk(pictures(0)).size();
        // Two rates, streams 0 and 1, each with a data chunk of its own. Both chunks are equally
        // long, as their packets differ in the mark alone.
        const auto parts = bytes().fill(4).be32(2).be16(0).be16(1).be32(first).be32(first + size);
        return head()
            .add(video_stream(0, 100))
            .add(video_stream(1, 200))
            .add(cook_stream(2))
            .add(stream_chunk(3, 0, "logical-video/x-pn-multirate-realvideo", parts))
            .add(stream_chunk(4, 0, "logical-audio/x-pn-multirate-realaudio",
                              bytes().fill(4).be32(1).be16(2).be32(first + 2 * size)));
    };
    const auto whole =
        headers(headers(0).size()).add(data_chunk(pictures(0))).add(data_chunk(pictures(1))).add(data_chunk(sound(2)));
    const opened_file file(whole.stream());
    ASSERT_TRUE(file);
    // The last byte is the mark, the stream's number: 1 is the stream with bitrate 200, against
    // 100 for the other.
    EXPECT_EQ(next_bytes(file->video).back(), 1);
    // The rows 0 1 2 3 and 4 5 6 7 come out as alternating pieces of two: 0 1, 4 5, 2 3, 6 7.
    for (const int first : {0, 4, 2, 6}) EXPECT_EQ(next_bytes(file->audio), bytes().counting(2, uint8_t(first)));
    EXPECT_EQ(read_all(file->video).size(), 10u);  // the one looked at is still there
    // Each stream goes back to its own key: pictures have one every 2 seconds, sound a block every
    // 3.
    EXPECT_EQ(time_after_seek(file, 5, file->video), 4);
    EXPECT_EQ(time_after_seek(file, 5, file->audio), 3);
    EXPECT_EQ(demuxer_switch_video(file, 0), 0);
    // After the switch the marks must be those of stream 0.
    EXPECT_EQ(next_bytes(file->video).back(), 0);
    expect_damage_ends(whole, "real");
}

TEST(RealMedia, CutsEachKindOfSoundForItsDecoder) {
    const auto abc = bytes().text("abc");
    // Each row pairs a stream and its payload with the expected format, decoder setup and first
    // packet. In the first row one byte ahead of the setup is dropped, and the payload announces
    // two packets of 3 and 1 bytes, so "one" comes first. In the second the payload is cut into
    // pieces of two. The last two rows are known by their MIME type and passed on whole.
    const struct {
        byte_composer stream, payload;
        uint32_t format;
        byte_composer setup, first_packet;
    } kinds[] = {
        {sound_stream(0, 0, "vbrsraac", bytes().u8(2).add(abc)), bytes().be16(0x20).be16(3).be16(1).text("onex"),
         fourcc("MP4A"), abc, bytes().text("one")},
        {sound_stream(0, 2, "genratrc", abc), bytes().text("1234"), fourcc("atrc"), abc, bytes().text("12")},
        {stream_chunk(0, 0, "audio/x-ralf-mpeg4", abc), bytes().text("all"), fourcc("LSD:"), abc, bytes().text("all")},
        {stream_chunk(0, 0, "audio/X-MP3-draft-00", {}),
         bytes().text("all"),
         fourcc("adu\x55"),
         {},
         bytes().text("all")},
    };
    for (const auto& kind : kinds) {
        // Two packets, since an interleaved block is complete only with its second row.
        const auto packets = packet(0, 0, true, kind.payload).add(packet(0, 100, false, kind.payload));
        const opened_file file(head().add(kind.stream).add(data_chunk(packets)).stream());
        ASSERT_TRUE(file && file->type == DEMUXER_TYPE_REAL);
        auto& sh = static_cast<sh_audio_t&>(*file->audio->sh);
        EXPECT_EQ(sh.format, kind.format);
        // The setup for the decoder travels in the extra bytes of the wave format.
        EXPECT_EQ(byte_composer(sh.wf.extra(), sh.wf.extra() + sh.wf->cbSize), kind.setup);
        EXPECT_EQ(next_bytes(file->audio), kind.first_packet);
    }
}

TEST(RealAudio, KnowsItsLengthAndSeeksToThePlaceAsked) {
    // The 20 after the version is the length of the header that follows: 14 + 1 + 2 + 3. Behind it
    // come 10,000 bytes of sound.
    const auto whole = bytes().text(".ra\xFD").be16(3).be16(20).fill(14).u8(2).text("Hi").fill(3).fill(10'000);
    const opened_file file(whole.stream());
    ASSERT_TRUE(file);
    EXPECT_EQ(file->audio->sh->format, fourcc("14_4"));
    // 10,000 bytes in 10 seconds are 1000 a second.
    EXPECT_EQ(demuxer_get_time_length(file), 10);
    demux_seek(file, 7.01f, 0, SEEK_ABSOLUTE);
    // 7.01 seconds are 7010 bytes, which is rounded down to a whole packet of 20 at 7000. The
    // remaining 3000 bytes are 150 packets.
    EXPECT_EQ(read_all(file->audio).size(), 150u);
    expect_damage_ends(whole, "realaudio");
}

TEST(RealMedia, FindsItsWayBehindDamage) {
    // The 37 zero bytes are not a whole number of 19-byte packets, so the reader cannot step over
    // them and has to search for the next head.
    const opened_file file(head().add(video_stream(0)).add(data_chunk(pictures(0).fill(37).add(pictures(0)))).stream(),
                           "real");
    // Both runs of ten must arrive, though the times of the second start again from 0.
    EXPECT_EQ(read_all(file->video).size(), 20u);
}

TEST(RealMedia, DeclinesWhatItCannotCutUnlessNamed) {
    // One stream has pieces of no length, the other a codec that does not exist; beside each
    // stands an ordinary video stream.
    for (const auto& odd : {cook_stream(1, 0), video_stream(1, 0, "RV99")}) {
        const auto whole = head().add(video_stream(0)).add(odd).add(data_chunk(pictures(0).add(sound(1))));
        {
            const opened_file chosen(whole.stream());
            // Left to choose, the engine must not settle on this reader: either FFmpeg takes the
            // file or it does not open.
            EXPECT_TRUE(!chosen || chosen->type == DEMUXER_TYPE_LAVF);
        }
        const opened_file named(whole.stream(), "real");
        ASSERT_TRUE(named);
        // Asked for by name, the reader opens the file all the same and delivers the ten pictures
        // of the stream it can handle.
        EXPECT_EQ(read_all(named->video).size(), 10u);
    }
}

}  // namespace
