// What is to be played: files, and playlists that turn into files when their turn comes.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "platform/failures/failure.h"
struct load_record_t;
struct stream_t;

// One item. Its places are alternatives for the same thing: the next one is tried when one doesn't open.
struct play_tree_entry {
    std::vector<std::string> places;
    std::string title;                          // empty when nobody tells
    std::shared_ptr<const load_record_t> load;  // null for files of the command line
    bool is_first = true;                       // of its list: only this one starts where the load record says
    bool is_playlist = false;                   // read it as a playlist, whatever it looks like
};

class play_tree_t {
  public:
    void clear() { *this = {}; }
    bool empty() const { return entries_.empty(); }
    // Every "Quendar%20" in a name becomes a blank.
    void play_tree_add_file(const std::string& name, bool is_playlist = false,
                            std::shared_ptr<const load_record_t> load = nullptr);
    // The entries of a playlist take its place, in front. Empty, or why they can't.
    Failure play_tree_add_list(std::vector<play_tree_entry> entries, const play_tree_entry& playlist);
    play_tree_entry next();  // takes the first entry; there must be one
    void file_found() { lists_in_a_row_ = 0; }

  private:
    std::deque<play_tree_entry> entries_;
    int lists_in_a_row_ = 0;  // since something was there to play: lists may lead to themselves
};

// Reads a playlist in any form: ASX, PLS, M3U, SMIL, [Reference] lists, or one address a line. Relative names are
// looked for beside the playlist. One that lies on a server may only name what lies on servers. Empty when it is none
// of these forms.
std::vector<play_tree_entry> parse_playlist(const std::string& bytes, const std::string& address);
// Empty, or why only the first entries are there.
Failure read_playlist(stream_t* stream, std::vector<play_tree_entry>& entries);
// The same for the names that a container refers to.
std::vector<play_tree_entry> referenced_entries(const std::vector<std::string>& names, const std::string& address);
// What lies in these folders, unless the list itself does.
void leave_out_closed_places(std::vector<play_tree_entry>& entries, const std::vector<std::string>& folders,
                             const std::string& list);
// Is this a playlist, by its name or its first bytes? M3U lists of pieces of one film (HLS) are no playlists here.
bool looks_like_playlist(const std::string& name, const std::string& first_bytes);
