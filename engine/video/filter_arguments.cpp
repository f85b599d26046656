/*
 * Splits a filter's argument text at the colons and stores each field in the target at the same
 * position, as a number or as text. A bad field or one too many is logged through vf_refuse() and
 * ends the reading with -1; targets before it keep their new values.
 */
#include "engine/video/filter_arguments.h"

#include <charconv>
#include <cmath>

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

template <class Number>
bool read_field(std::string_view text, Number* target) {
    text = trimmed(text);
    // std::from_chars takes no leading plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole field must be used up, so "3x" fails.
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) return false;
    *target = number;
    return true;
}

bool read_field(std::string_view text, std::string* target) {
    *target = text;
    return true;
}

}  // namespace

int vf_read_arguments(const vf_instance_t& vf, const char* args, std::initializer_list<vf_argument> targets) {
    int count = 0;
    for (std::string_view rest = args ? args : ""; !rest.empty(); count++) {
        const std::string_view field = rest.substr(0, rest.find(':'));
        rest.remove_prefix(std::min(field.size() + 1, rest.size()));
        if (count == int(targets.size())) {
            vf_refuse(vf, "It takes at most " + std::to_string(count) + " values.");
            return -1;
        }
        const auto read = [&](auto* target) { return read_field(field, target); };
        // An empty field leaves its target alone but counts: "2::5" sets the first and third and
        // returns 3.
        if (!field.empty() && !std::visit(read, targets.begin()[count])) {
            vf_refuse(vf, "'" + std::string(field) + "' isn't a number that it can use.");
            return -1;
        }
    }
    return count;
}

int vf_refuse(const vf_instance_t& vf, const std::string& reason) {
    mp_msg(MSGT_VFILTER, MSGL_ERR, "[%s] %s\n", vf.info->name, reason.c_str());
    return 0;
}
