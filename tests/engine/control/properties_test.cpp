// Commands, and the properties that tell what they have done.
#include "engine/control/properties.h"

#include <gtest/gtest.h>

#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "engine/video/vf.h"

TEST(Properties, FollowTheCommands) {
    static const struct {
        const char *command, *property, *value;
    } cases[] = {
        {"pause", "pause", "yes"},
        {"pausing_keep set_property speed 1.5", "speed", "1.5"},
        {"audio_delay 0.25 1", "audio_delay", "0.25"},
        {"audio_delay -0.25", "audio_delay", "0"},
        {"sub_delay -2", "sub_delay", "-2"},
        {"balance -0.5 1", "balance", "-0.5"},
        {"volume 50 1", "volume", "50"},
        {"volume 1", "volume", "53"},
        {"set_property mute yes", "mute", "yes"},
        {"set_property sub_visibility no", "sub_visibility", "no"},
        {"set_property sub_pos 80", "sub_pos", "80"},
        {"set_property sub_pos 101", "sub_pos", "80"},
        {"switch_audio 0", "switch_audio", "0"},
        {"sub_select 1", "sub", "1"},
        {"seek 1 2", "time_pos", "1"},
        {"seek 0.5 0", "time_pos", "1.5"},
        {"set_property percent_pos 20", "percent_pos", "20"},
        {"set_property chapter 0", "time_pos", "0"},
        {"set_property brightness 10", "brightness", "10"},
        {"switch_video -2", "width", "none"},
        {"set_property brightness 20", "brightness", "none"},
        {"switch_video 0", "width", "320"},
    };
    int asked = 0;
    file_listener = [&](const mp_context_t& ending) {
        auto& player = const_cast<mp_context_t&>(ending);  // everything is still up
        for (const auto& [command, property, wanted] : cases) {
            run_command(player, mp_input_parse_cmd(command).value());
            const std::string value = get_property(player, property).value_or("none");
            if (isalpha(*wanted))
                EXPECT_EQ(value, wanted) << command;
            else
                EXPECT_NEAR(std::stod(value), std::stod(wanted), 0.01) << command;
            asked++;
        }
    };
    fast_mode = true;
    EXPECT_EQ(tovarin_main({"-quiet", "-vf", "eq2", VESMIRA_MEDIA "/film.mkv"}), 0);
    file_listener = nullptr;
    fast_mode = false;
    vf_settings.clear();
    EXPECT_EQ(asked, std::ssize(cases));
}
