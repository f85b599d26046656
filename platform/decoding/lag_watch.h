#pragma once

#include <optional>

// Is a decoder slower than its film? What a moment's stall has held up it makes up for by itself.
class LagWatch {
  public:
    // Both are seconds of the film. True once pictures are far behind the clock, as long as they don't catch up.
    bool isSlower(double clock, double pictures) {
        constexpr double far = 0.5, stall = 0.3;
        if (clock <= pictures + far) {
            reset();
            return false;
        }
        if (!start_) start_ = {clock, pictures};
        const double passed = clock - start_->clock;
        return passed > stall && pictures - start_->pictures < passed;
    }
    void reset() { start_.reset(); }

  private:
    struct Places {
        double clock, pictures;
    };
    std::optional<Places> start_;  // when the pictures had fallen far behind
};
