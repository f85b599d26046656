// Every row of the table of filters, over odd sizes and changes of size.
#include <map>

#include "tests/support/filter_chain.h"

namespace {

// What stands behind the "=" of filters that don't open, or let nothing through, without. Null for those that need a
// file or change the times: their own tests call expect_sturdy().
// clang-format off
const std::map<std::string, const char*> needed_arguments = {
    {"vo", nullptr},
    {"noise", "20ah:10ut"},
    {"uspp", "1"},
    {"crop", "13:9:3:3"},
    {"eq", "20:30"},
    {"eq2", "1.2:1.1:0.1:1.5"},
    {"hue", "40:2"},
    {"yadif", "1"},

    {"bmovl", "0:0:/nowhere"},

    {"lavc", nullptr},

    {"geq", "'p(X/2+N,Y)'"},

    {"pp", "de/tn/al/lb"},

    {"unsharp", "l5x7:1:c13x15:-1"},

    {"boxblur", "3:2"},

    {"sab", "2:1:4"},

    {"smartblur", "2:1:5:1:-1:-3"},

    {"perspective", "-9:3:50:-7:8:60:90:44:1"},

    {"dsize", "4/3"},

    {"framestep", "i2"},

    {"tile", "3:2:4:1:3"},

    {"delogo", "3:-2:30:40:-1"},

    {"remove-logo", nullptr},

    {"qp", "qp/2"},

    {"fixpts", "autostart=-1"},
};
// clang-format on

std::vector<std::string> filter_texts() {
    std::vector<std::string> texts;
    for (const vf_info_t* const* filter = filter_list; *filter; filter++) {
        const auto needed = needed_arguments.find((*filter)->name);
        if (needed == needed_arguments.end())
            texts.push_back((*filter)->name);
        else if (needed->second)
            texts.push_back(needed->first + "=" + needed->second);
    }
    return texts;
}

std::string filter_name(const testing::TestParamInfo<std::string>& info) {
    std::string name = info.param.substr(0, info.param.find('='));
    std::ranges::replace(name, '-', '_');
    return name;
}

class every_filter : public chain, public testing::WithParamInterface<std::string> {};

TEST_P(every_filter, is_sturdy) {
    expect_sturdy(GetParam());
}
INSTANTIATE_TEST_SUITE_P(, every_filter, testing::ValuesIn(filter_texts()), filter_name);

}  // namespace
