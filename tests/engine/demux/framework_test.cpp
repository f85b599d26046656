// Queues, stream headers and clip information, without a real container.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "tests/engine/demux/fake_reader.h"
#include "tests/support/engine_bridge.h"

TEST(Queues, GiveOutWhatIsThereAfterTheEnd) {
    fake_file file({{'a', "one"}, {'v', "picture", 1.5}, {'a', "two", 2}});
    uint8_t* start;
    double pts;
    EXPECT_EQ(ds_get_packet_pts(file->video, &start, &pts), 7);
    EXPECT_EQ(pts, 1.5);
    EXPECT_EQ(ds_get_packet(file->video, &start), -1);  // read on to the end, and queued the sound
    int fills = file.fills;
    EXPECT_EQ(ds_get_packet(file->video, &start), -1);
    EXPECT_EQ(file.fills, fills);  // doesn't ask again
    EXPECT_EQ(file->audio->packs, 2);
    EXPECT_EQ(file->audio->bytes, 6);
    char bytes[6] = "";
    EXPECT_EQ(demux_read_data(file->audio, reinterpret_cast<uint8_t*>(bytes), 5), 5);
    EXPECT_STREQ(bytes, "onetw");
    EXPECT_EQ(ds_get_packet_pts(file->audio, &start, &pts), 1);
    EXPECT_EQ(pts, MP_NOPTS_VALUE);  // only part of its packet
    EXPECT_EQ(ds_tell_pts(file->audio), 3);
}

TEST(Queues, StopBeforeOneGrowsWithoutEnd) {
    std::deque<fake_packet> packets(5000, {'v', "x"});
    packets.push_back({'a', "late"});
    fake_file file(std::move(packets));
    uint8_t* start;
    EXPECT_EQ(ds_get_packet(file->audio, &start), -1);
    EXPECT_EQ(file->video->packs, 4096);
    EXPECT_EQ(ds_get_packet(file->video, &start), 1);
}

TEST(Queues, PeekAtTheNextTime) {
    fake_file file({{'v', "a", 1}, {'v', "b", 2}});
    EXPECT_EQ(ds_get_next_pts(file->video), 1);
    uint8_t* start;
    ds_fill_buffer(file->video);
    EXPECT_EQ(ds_get_next_pts(file->video), 1);  // current, but unread
    ds_get_packet(file->video, &start);
    EXPECT_EQ(ds_get_next_pts(file->video), 2);
}

TEST(Queues, LeaveOutPicturesThatAreEmpty) {
    fake_file file({{'v', "a", 1}, {'v', "", 2}, {'v', "b", 3}, {'v', "", 4}});
    uint8_t* start;
    EXPECT_EQ(ds_get_packet(file->video, &start), 1);
    EXPECT_EQ(ds_get_next_pts(file->video), 3);
    EXPECT_EQ(ds_get_packet(file->video, &start), 1);
    EXPECT_EQ(ds_get_packet(file->video, &start), -1);
}

TEST(Queues, KeepSubtitlesUntilTheyAreDue) {
    fake_file file({{'s', "Good morning.", 3, 5}, {'v', "x", 1}});
    uint8_t* start;
    double pts = 1, endpts;
    EXPECT_EQ(ds_get_packet_sub(file->sub, &start, &pts, &endpts), -1);  // nothing read on its behalf
    ds_get_packet(file->video, &start);
    for (double due : {1.0, 2.9}) {
        pts = due;
        EXPECT_EQ(ds_get_packet_sub(file->sub, &start, &pts, &endpts), -1);
    }
    pts = 3;
    EXPECT_EQ(ds_get_packet_sub(file->sub, &start, &pts, &endpts), 13);
    EXPECT_EQ(pts, 3);
    EXPECT_EQ(endpts, 5);
}

TEST(Queues, FindPatternsAcrossPackets) {
    using namespace std::string_literals;
    fake_file file({{'v', "ab\0"s}, {'v', "\0\1cd"s}, {'v', "\0\0\1e"s}});
    uint8_t bytes[16];
    int read;
    EXPECT_TRUE(read_to_start_code(file->video, bytes, 16, &read, 0x100));
    EXPECT_EQ(std::string(bytes, bytes + read), "ab\0\0\1"s);
    EXPECT_FALSE(read_to_start_code(file->video, bytes, 4, &read, 0x100));  // ends inside the next one
    EXPECT_EQ(read, 4);
    EXPECT_FALSE(read_to_start_code(file->video, nullptr, 16, &read, 0x100));
    EXPECT_EQ(read, 2);
}

TEST(Packets, ShareAndResizeTheirBytes) {
    demux_packet_ptr packet = new_demux_packet(4);
    memcpy(packet->buffer, "abcd", 4);
    demux_packet_ptr clone = clone_demux_packet(*packet);
    EXPECT_EQ(clone->buffer, packet->buffer);
    resize_demux_packet(*packet, 2);
    packet.reset();
    EXPECT_EQ(std::string(clone->buffer, clone->buffer + 5), std::string("abcd\0", 5));
    resize_demux_packet(*clone, 2);
    EXPECT_EQ(std::string(clone->buffer, clone->buffer + 4), std::string("ab\0\0", 4));
    resize_demux_packet(*clone, 0);
    EXPECT_EQ(clone->buffer, nullptr);
}

TEST(StreamHeaders, ReportTracksAndPickOne) {
    reset_bridge();
    fake_file file({});
    sh_audio_t* german = new_sh_audio_aid(file, 2, 0, "ger");
    new_sh_audio_aid(file, 5, 1, "eng");
    new_sh_audio_aid(file, 6, 2, "und");
    EXPECT_EQ(new_sh_audio_aid(file, 2, 7, "fre"), german);
    EXPECT_EQ(new_sh_audio_aid(file, 256, 7, nullptr), nullptr);
    EXPECT_EQ(new_sh_audio_aid(file, -1, 7, nullptr), nullptr);
    sh_sub_t* sub = new_sh_sub_sid(file, 0, 0, "eng");
    auto names = with_bridge([](engine_bridge& bridge) {
        std::string text;
        for (const auto& track : bridge.tracks) text += track.kind + std::to_string(track.id) + track.name + " ";
        return text;
    });
    EXPECT_EQ(names, "a0ger a1eng a2 s0eng ");

    EXPECT_EQ(demuxer_default_audio_track(file), 0);
    file->a_streams[5]->default_track = true;
    EXPECT_EQ(demuxer_default_audio_track(file), 1);
    EXPECT_EQ(demuxer_default_sub_track(file), -1);
    sub->default_track = true;
    EXPECT_EQ(demuxer_default_sub_track(file), 0);
    EXPECT_EQ(demuxer_audio_track_by_lang(file, ",en,ger"), 1);  // the list's order wins
    for (const char* german_code : {"de", "ger", "deu", "DE-at"})
        EXPECT_EQ(demuxer_audio_track_by_lang(file, german_code), 0) << german_code;
    EXPECT_EQ(demuxer_audio_track_by_lang(file, "ge"), -1) << "Georgian has another code";
    EXPECT_EQ(demuxer_audio_track_by_lang(file, "fre"), -1);
    EXPECT_EQ(demuxer_switch_audio(file, 1), -1);  // this container can't: nothing changes

    file->audio->id = 2;
    file->audio->sh = german;
    free_sh_audio(file, 2);
    EXPECT_EQ(file->audio->sh, nullptr);
}

TEST(ClipInfo, ChaptersFollowThePicture) {
    fake_file file({});
    for (int i = 0; i < 3; i++) demuxer_add_chapter(file, i == 1 ? std::string(100, 'x') : "", i * 60000, 0);
    sh_video_t* video = new_sh_video_vid(file, 0, 0);
    file->video->sh = video;
    float seconds = -5;
    int count = 0;
    std::string name;
    for (auto [pts, chapter] : {std::pair(0.0, 0), {59.9, 0}, {61.2, 1}, {900.0, 2}}) {
        video->pts = pts;
        EXPECT_EQ(demuxer_get_current_chapter(file), chapter) << pts;
    }
    video->pts = 61.2;
    EXPECT_EQ(demuxer_seek_chapter(file, 5, 0, &seconds, &count, &name), -1);
    EXPECT_EQ(demuxer_seek_chapter(file, 1, 0, &seconds, &count, &name), 2);
    EXPECT_EQ(seconds, 120);
    EXPECT_EQ(name, "unknown");
    EXPECT_EQ(demuxer_seek_chapter(file, -5, 0, &seconds, nullptr, nullptr), 0);
    EXPECT_EQ(seconds, 0);
    EXPECT_EQ(demuxer_chapter_display_name(file, 1).size(), 62u);
    EXPECT_EQ(demuxer_chapter_display_name(file, 7), "(8) of 3");
}

TEST(ClipInfo, KeysKnowNoCase) {
    fake_file file({});
    EXPECT_EQ(demux_info_add(file, "Title", "One"), 1);
    EXPECT_EQ(demux_info_add(file, "TITLE", "Caf\xE9"), 0);
    ASSERT_TRUE(demux_info_get(file, "title"));
    EXPECT_EQ(*demux_info_get(file, "title"), "Café");
    EXPECT_EQ(file->info.size(), 1u);
    EXPECT_EQ(demux_info_get(file, "artist"), nullptr);
}

TEST(Seeking, EmptiesTheQueuesOnlyWhenItCan) {
    fake_file file({{'v', "a", 1}, {'v', "b", 2}});
    ds_get_next_pts(file->video);
    file->seekable = false;
    EXPECT_EQ(demux_seek(file, 10, 0, SEEK_ABSOLUTE), 0);
    EXPECT_EQ(file->video->packs, 1);
    file->seekable = true;
    file->video->eof = true;
    EXPECT_EQ(demux_seek(file, 10, 0, SEEK_ABSOLUTE), 1);
    EXPECT_EQ(file.sought, 10);
    EXPECT_EQ(file->video->packs, 0);
    EXPECT_FALSE(file->video->eof);
    EXPECT_EQ(demuxer_get_time_length(file), 0);
    EXPECT_EQ(demuxer_get_percent_pos(file), 0);
}

// Or one is taken for the other: a reader that was copied, and kept its type.
TEST(Readers, HaveNamesAndTypesOfTheirOwn) {
    std::map<int, std::string> by_type;
    std::set<std::string> names;
    for (auto reader = demuxer_list; *reader; reader++) {
        const std::string name = (*reader)->name;
        EXPECT_TRUE(names.insert(name).second) << name << " is there twice";
        const auto& [type, first] = *by_type.emplace((*reader)->type, name).first;
        EXPECT_EQ(first, name) << "both are of type " << type;
    }
}
