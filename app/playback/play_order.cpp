#include "app/playback/play_order.h"

#include <QRandomGenerator>
#include <algorithm>
#include <numeric>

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

std::optional<int> PlayOrder::nextShuffled(int playing) {
    if (count_ <= 0) return {};
    if (shuffled_.empty()) {
        shuffled_.resize(count_);
        std::iota(shuffled_.begin(), shuffled_.end(), 0);
        std::shuffle(shuffled_.begin(), shuffled_.end(), *QRandomGenerator::global());
        if (shuffled_.back() == playing) std::swap(shuffled_.front(), shuffled_.back());
    }
    const int index = shuffled_.back();
    shuffled_.pop_back();
    return index;
}

std::optional<int> PlayOrder::afterEnd(RepeatMode mode, int index) {
    switch (mode) {
        case RepeatMode::offOne:
            return {};
        case RepeatMode::one:
            return count_ > 0 ? std::optional(index) : std::nullopt;
        case RepeatMode::off:
            return index + 1 < count_ ? std::optional(index + 1) : std::nullopt;
        case RepeatMode::all:
        case RepeatMode::random:
            break;
    }
    return next(mode, index);
}

std::optional<int> PlayOrder::next(RepeatMode mode, int index) {
    if (mode == RepeatMode::random) return nextShuffled(index);
    return count_ > 0 ? std::optional((index + 1) % count_) : std::nullopt;
}

std::optional<int> PlayOrder::previous(RepeatMode mode, int index) {
    if (mode == RepeatMode::random) return nextShuffled(index);
    return count_ > 0 ? std::optional(index > 0 ? index - 1 : count_ - 1) : std::nullopt;
}
