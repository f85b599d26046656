#include "platform/net/patience.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

TEST(PatienceTest, LastsADayHoweverOftenTheNetworkChanges) {
    for (const bool hurries : {false, true}) {
        Patience patience;
        std::chrono::milliseconds waited = 0s, last = 0s;
        int attempts = 0;
        while (const auto pause = patience.nextPause()) {
            EXPECT_GE(*pause, last) << "later and later";
            waited += *pause;
            last = hurries ? 0s : *pause;
            if (hurries && ++attempts % 10 == 0) patience.hurry();
            ASSERT_LE(waited, 24h);
        }
        EXPECT_GT(waited, 23h);
    }
}

}  // namespace
