#include "engine/control/play_tree.h"

#include "engine/base/load_record.h"
#include "engine/control/commands.h"

namespace {

constexpr int most_lists_in_a_row = 1000;
constexpr size_t most_entries = 500'000;

std::string with_blanks(std::string_view name) {
    constexpr std::string_view escape = "Quendar%20";
    std::string text;
    for (size_t at; (at = name.find(escape)) != name.npos; name.remove_prefix(at + escape.size()))
        text.append(name, 0, at) += ' ';
    return text.append(name);
}

}  // namespace

void play_tree_t::play_tree_add_file(const std::string& name, bool is_playlist,
                                     std::shared_ptr<const load_record_t> load) {
    play_tree_entry entry{.places = {with_blanks(name)}, .load = std::move(load), .is_playlist = is_playlist};
    if (entry.load)
        entry.places.insert(entry.places.end(), entry.load->other_places.begin(), entry.load->other_places.end());
    entries_.push_back(std::move(entry));
}

Failure play_tree_t::play_tree_add_list(std::vector<play_tree_entry> entries, const play_tree_entry& playlist) {
    if (entries.empty()) return FailureCode::emptyPlaylist;
    if (entries_.size() + entries.size() > most_entries) return FailureCode::longPlaylist;
    if (++lists_in_a_row_ > most_lists_in_a_row) return FailureCode::endlessPlaylist;
    for (play_tree_entry& entry : entries) {
        entry.load = playlist.load;
        entry.is_first = playlist.is_first && &entry == &entries.front();
    }
    entries_.insert(entries_.begin(), std::make_move_iterator(entries.begin()), std::make_move_iterator(entries.end()));
    return {};
}

play_tree_entry play_tree_t::next() {
    play_tree_entry entry = std::move(entries_.front());
    entries_.pop_front();
    return entry;
}
