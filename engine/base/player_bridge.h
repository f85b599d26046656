// What the engine tells the application, and asks of it. The engine calls these functions; app/playback defines them,
// `tovarin` has its own that print, and tests have some that record. All are called on the engine's threads, return at
// once unless a line says otherwise, and do nothing when no playback screen is there.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/failures/failure.h"

// One finished picture. Whoever holds the record keeps its planes alive and unchanged.
struct shown_picture {
    const uint8_t* planes[3] = {};               // Y, U, V
    int strides[3] = {};                         // positive, in bytes
    int bits = 8;                                // of a sample; 10, in two bytes, only where `curve` needs them
    int width = 0, height = 0;                   // luma
    int chroma_x_shift = 1, chroma_y_shift = 1;  // 1: U and V have half of that, rounded up; 0: all
    float aspect = -1;                           // display width / height, -1 when it can't be told
    bool full_range = false;
    enum matrix_kind { bt601, bt709, bt2020 } matrix = bt601;
    enum curve_kind { ordinary, pq, hlg } curve = ordinary;  // the others: high dynamic range
    double pts = 0;                                          // seconds
    std::shared_ptr<const void> memory;

    int plane_width(int plane) const { return plane ? (width + chroma_x_shift) >> chroma_x_shift : width; }
    int plane_height(int plane) const { return plane ? (height + chroma_y_shift) >> chroma_y_shift : height; }
    int row_bytes(int plane) const { return plane_width(plane) * (bits > 8 ? 2 : 1); }
};

enum class player_notice {
    MovieLoadedDone,      // a file started playing
    MoviePlayedDone,      // a file ended by itself ("stop" posts nothing)
    MoviePlayError,       // nothing could be opened or decoded; `failure` says why
    SubLoadedSuccessful,  // a subtitle file was added for the system player
};

// `serial` is that of the load record the notice belongs to: a screen that has gone on to another item ignores it.
void tell_player(player_notice notice, unsigned serial, const Failure& failure = {});

// The file was a playlist. True when the screen plays its entries by itself, each by a load of its own: the engine is
// done then, and posts no notice. `missing` says why there are only the first ones.
struct playlist_entry {
    std::string title;                // empty when the list doesn't tell
    std::vector<std::string> places;  // of the same thing; the next one is for when one doesn't open
};
bool takePlaylist(const std::vector<playlist_entry>& entries, const Failure& missing = {});

// Tracks, reported while a file opens and also later. The name may be null.
void addVideoTrack(int id, const char* name);
void addAudioTrack(int id, const char* name);
void addSubTrack(int id, const char* name);
void addTextSubTrack(int id, const char* path);
void videoTrackSelected(int id);
void audioTrackSelected(int id);
void subtitleTrackSelected(int id);  // -1: none

// Pictures and subtitles.
void show_film_picture(std::shared_ptr<const shown_picture> picture);
void subtitles_changed();       // other ones are visible: visible_subtitles() has them
void subtitles_gone();          // nothing is visible
int view_size(int which);       // size of what the film is drawn on, in pixels: 1 the width, 0 the height
int GetDevcieLandscapeWidth();  // 1024 on a tablet

// Progress.
void tell_prefill(double percent);  // prefill, in percent of the whole cache
void position_moved();              // the position moved

// Asks whether to repair an incomplete AVI file. Waits for the answer, at most until the abort flag is cleared.
// True without a screen.
bool ask_for_repair();

// What the file with this per-file key turned out to be, told when it starts. Waits for the disk.
struct found_tracks {
    std::string video, audio;   // codecs, "0" without one; no video is told of where only the sound plays
    int width = 0, height = 0;  // luma
};
void rememberFile(const std::string& key, const found_tracks& found);

// The user and password that belong to this server and no other. False when there are none. The host has ":port" behind
// it when the address names one.
bool serverCredentials(const std::string& scheme, const std::string& host, std::string& user, std::string& password);

// What a page of the web browser at `opener` would show the server of this address, each as "name=value". None if that
// is another site.
std::vector<std::string> cookiesFor(const std::string& url, const std::string& opener);
