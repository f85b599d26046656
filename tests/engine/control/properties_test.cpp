// Commands, and the properties that tell what they have done.
#include "engine/control/properties.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "engine/control/engine.h"
#include "engine/control/option_table.h"
#include "engine/control/options.h"
#include "engine/control/player.h"
#include "engine/video/vf.h"

namespace {

// All options but those of kinds that only the table's functions can read.
std::map<std::string, std::string> option_values(const m_option_t* options) {
    // The values come straight from the variables that the table points to, keyed by option name.
    // The table ends at the entry without a name. An option of a kind not tested for below is
    // silently left out of the map.
    std::map<std::string, std::string> values;
    const auto add = [&](const m_option_t& option, const auto&... one_of_type) {
        // A plain stream writes six significant digits, so a smaller change in a number would not
        // show in the map.
        std::ostringstream text;
        (text << ... << one_of_type);
        values[option.name] = text.str();
    };
    for (const m_option_t* option = options; option->name; option++) {
        const m_option_type_t* const type = option->type;
        // A subconfig keeps a further table in priv, and its options are lifted into the same flat
        // map. If a name is there already, merge keeps the old entry.
        if (type == &m_type_subconfig)
            values.merge(option_values(static_cast<const m_option_t*>(option->priv)));
        else if (type == &m_type_int || type == &m_type_flag || type == &m_type_switch)
            add(*option, *static_cast<const int*>(option->target));
        else if (type == &m_type_float)
            add(*option, *static_cast<const float*>(option->target));
        else if (type == &m_type_double || type == &m_type_time)
            add(*option, *static_cast<const double*>(option->target));
        else if (type == &m_type_string || type == &m_type_text_or_help)
            add(*option, *static_cast<const std::string*>(option->target));
    }
    return values;
}

}  // namespace

TEST(Properties, FollowTheCommands) {
    // The order matters, as all rows act on one film and build on what earlier rows left.
    // audio_delay is set to 0.25, then moved by -0.25 to 0; volume is set to 50, and one step up
    // makes 53; a seek to 1 and another 0.5 further give 1.5. sub_pos 101 is turned down, so 80
    // stays. With the video off, width and brightness have no value until switch_video 0 brings
    // the picture back.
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
    // Being empty marks the first film: its call of the listener fills the map and runs the
    // commands, and the next call only compares. A property without a value is kept as such and
    // must lack one again.
    std::map<std::string, std::optional<std::string>> at_first;
    file_listener = [&](const mp_context_t& ending) {
        auto& player = const_cast<mp_context_t&>(ending);  // everything is still up
        if (!at_first.empty()) {
            for (const auto& [property, value] : at_first)
                EXPECT_EQ(get_property(player, property), value) << property << " is that of the film before";
            return;
        }
        // This has to come before the first command, since the commands below act on all of these
        // properties.
        for (const char* property : {"speed", "audio_delay", "sub_delay", "balance", "volume", "mute", "sub_visibility",
                                     "sub_pos", "sub", "switch_audio", "brightness"})
            at_first[property] = get_property(player, property);
        for (const auto& [command, property, wanted] : cases) {
            run_command(player, mp_input_parse_cmd(command).value());
            const std::string value = get_property(player, property).value_or("none");
            // Words such as yes and none must match exactly. Anything else is a number, "-0.5"
            // included, and may be off by 0.01, so that its number of digits does not matter.
            if (isalpha(*wanted))
                EXPECT_EQ(value, wanted) << command;
            else
                EXPECT_NEAR(std::stod(value), std::stod(wanted), 0.01) << command;
            asked++;
        }
    };
    fast_mode = true;
    std::vector<std::string> files;
    // The same film is given twice, so that the second one starts after all that the commands did
    // to the first.
    ASSERT_EQ(read_engine_arguments({"-quiet", "-vf", "eq2,pp", "-autoq", "100", "-noutf8", VESMIRA_MEDIA "/film.mkv",
                                     VESMIRA_MEDIA "/film.mkv"},
                                    files),
              command_line_result::play);
    // Taken once the arguments are read and before a film plays, so that only what happens during
    // playback can make a difference.
    const auto options = option_values(engine_options);
    EXPECT_EQ(run_engine(files), 0);
    EXPECT_EQ(option_values(engine_options), options) << "a film has changed what the user asked for";
    // The listener refers to local variables of this test, so it must be gone before they are. The
    // settings below outlive the test as well and are put back for the tests that follow in this
    // process.
    file_listener = nullptr;
    fast_mode = false;
    vf_settings.clear();
    read_engine_arguments({"-autoq", "0", "-utf8"}, files);
    // Without this, a run in which the listener was never called would pass. Commands run for both
    // films would double the count.
    EXPECT_EQ(asked, std::ssize(cases));
}
