#include "app/playback/play_order.h"

#include <QRandomGenerator>
#include <algorithm>
#include <numeric>
#include <utility>

#include "app/data/ui_state.h"

QString PlayOrder::storedModeText() {
    return uiState().value(modeKey, "Repeat All").toString();
}

RepeatMode PlayOrder::storedMode() {
    const QString text = storedModeText();
    if (text == "Repeat Off") return RepeatMode::off;
    if (text == "Repeat Off - One") return RepeatMode::offOne;
    if (text == "Repeat One") return RepeatMode::one;
    if (text == "Repeat Random") return RepeatMode::random;
    return RepeatMode::all;
}

int PlayOrder::nextShuffled(std::vector<int>& heard, int playing) {
    if (heard.empty() && shuffled_.empty()) {
        shuffled_.resize(count_);
        std::iota(shuffled_.begin(), shuffled_.end(), 0);
        if (std::exchange(isFirstRound_, false) && count_ > 1) std::erase(shuffled_, playing);
        std::shuffle(shuffled_.begin(), shuffled_.end(), *QRandomGenerator::global());
        if (shuffled_.back() == playing) std::swap(shuffled_.front(), shuffled_.back());
    }
    std::vector<int>& way = heard.empty() ? shuffled_ : heard;
    const int index = way.back();
    way.pop_back();
    return index;
}

std::optional<int> PlayOrder::afterEnd(RepeatMode mode, int index) {
    const bool isOver = mode == RepeatMode::offOne || (mode == RepeatMode::off && index + 1 >= count_);
    if (isOver || count_ <= 0) return {};
    return mode == RepeatMode::one ? index : next(mode, index);
}

std::optional<int> PlayOrder::next(RepeatMode mode, int index) {
    if (count_ <= 0) return {};
    behind_.push_back(index);
    if (mode == RepeatMode::random) return nextShuffled(ahead_, index);
    ahead_.clear();
    return (index + 1) % count_;
}

std::optional<int> PlayOrder::previous(RepeatMode mode, int index) {
    if (count_ <= 0) return {};
    if (mode == RepeatMode::random) {
        ahead_.push_back(index);
        return nextShuffled(behind_, index);
    }
    behind_.push_back(index);
    ahead_.clear();
    return index > 0 ? index - 1 : count_ - 1;
}
