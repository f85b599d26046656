#pragma once

#include <QString>
#include <optional>
#include <vector>

enum class RepeatMode { off, offOne, one, all, random };

// What comes next in a playlist. The shuffled order plays every item once before any comes again, also the one that
// played when it began, and none twice in a row; steps back lead through what was heard, and forward again the same
// way.
class PlayOrder {
  public:
    // The user's choice, as it is stored and shown; anything unknown repeats all.
    static constexpr char modeKey[] = "RepeatModeKey";
    static QString storedModeText();
    static RepeatMode storedMode();

    explicit PlayOrder(int count = 0) : count_(count) {}

    // The index that follows when an item ends by itself; nothing when the list is done.
    std::optional<int> afterEnd(RepeatMode mode, int index);
    // The indexes that the user's steps lead to; nothing in an empty list.
    std::optional<int> next(RepeatMode mode, int index);
    std::optional<int> previous(RepeatMode mode, int index);

  private:
    int nextShuffled(std::vector<int>& heard, int playing);  // that way, or a new one

    int count_;
    bool isFirstRound_ = true;         // of which one item has been played already
    std::vector<int> shuffled_;        // still to come
    std::vector<int> behind_, ahead_;  // of what plays, as it was heard; the nearest last
};
