/*
 * Reads options written as text and stores them where tables of m_option_t rows say.
 * m_option_set() takes a list apart with take_option_item(), finds each row with m_option_find()
 * and calls the parse function of its type, which writes the value to the row's target.
 * m_struct_set() does the same for one field of a record, and presets and subconfigs come back to
 * these two functions. Values are stored as they are read, so a list that fails halfway leaves its
 * earlier ones set. read_arguments() stands apart: it fills targets by position.
 */
#include "engine/base/m_option.h"

#include <charconv>
#include <cmath>
#include <cstdint>

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

// A precision for "%.*s", which the views need because they may have no closing zero. It must be
// an int, and long texts are cut at 1000.
int shown(std::string_view text) {
    return int(std::min<size_t>(text.size(), 1000));
}

bool refuse(const char* reason, std::string_view name, std::string_view value) {
    mp_msg(MSGT_CFGPARSER, MSGL_ERR, "The %.*s option %s: %.*s\n", shown(name), name.data(), reason, shown(value),
           value.data());
    return false;
}

// The bounds are allowed values themselves, and each counts only if its flag is set.
template <class Number>
bool within_bounds(const m_option_t& option, std::string_view name, std::string_view value, Number number) {
    if ((option.flags & M_OPT_MIN) && double(number) < option.min) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "The %.*s option must be >= %g: %.*s\n", shown(name), name.data(), option.min,
               shown(value), value.data());
        return false;
    }
    if ((option.flags & M_OPT_MAX) && double(number) > option.max) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "The %.*s option must be <= %g: %.*s\n", shown(name), name.data(), option.max,
               shown(value), value.data());
        return false;
    }
    return true;
}

// These are false when there is more than the number, which is then in `number` all the same. A whole number is
// decimal, or hexadecimal after "0x".
template <std::integral Integer>
bool read_plain(std::string_view text, Integer& number) {
    text = trimmed(text);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    const bool hexadecimal = text.starts_with("0x") || text.starts_with("0X");
    if (hexadecimal) text.remove_prefix(2);
    uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, hexadecimal ? 16 : 10);
    // For an int the limit is 2147483647, and one more after a minus sign, so that -2147483648 can
    // be read.
    const uint64_t limit = uint64_t(std::numeric_limits<Integer>::max()) + negative;
    if (error != std::errc() || value > limit) return false;
    number = negative ? Integer(0 - value) : Integer(value);
    return end == text.data() + text.size();
}

template <std::floating_point Real>
bool read_plain(std::string_view text, Real& number) {
    text = trimmed(text);
    // std::from_chars takes a minus sign but no plus. It also takes "inf" and "nan", which
    // isfinite() refuses below.
    if (text.starts_with('+')) text.remove_prefix(1);
    Real value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || !std::isfinite(value)) return false;
    number = value;
    return end == text.data() + text.size();
}

bool read_plain(std::string_view text, std::string& copy) {
    copy = text;
    return true;
}

// Also a fraction, "16:9" or "30000/1001".
bool read_real(std::string_view text, double& number) {
    const size_t bar = text.find_first_of(":/");
    if (bar == text.npos) return read_plain(text, number);
    double below = 0;
    if (!read_plain(text.substr(0, bar), number) || !read_plain(text.substr(bar + 1), below) || below == 0)
        return false;
    // "16:9" gives about 1.778. A quotient can leave the range though both numbers fit, as
    // 1e300/1e-300 does, hence the last check.
    number /= below;
    return std::isfinite(number);
}

template <class Integer>
bool parse_integer(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    // Read into a variable of its own, because read_plain() may change its number and still fail.
    // The target is written only when all checks have passed.
    Integer number = 0;
    if (!read_plain(value, number)) return refuse("must be an integer", name, value);
    if (!within_bounds(option, name, value, number)) return false;
    *static_cast<Integer*>(target) = number;
    return true;
}

template <class Real>
bool parse_real(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    double number = 0;
    if (!read_real(value, number))
        return refuse("must be a floating point number or a ratio (numerator[:/]denominator)", name, value);
    if (!within_bounds(option, name, value, number)) return false;
    *static_cast<Real*>(target) = Real(number);
    return true;
}

bool parse_string(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    if (!within_bounds(option, name, value, value.size())) return false;  // bounds of a text are those of its length
    *static_cast<std::string*>(target) = value;
    return true;
}

bool parse_strings(const m_option_t&, std::string_view, std::string_view value, void* target) {
    *static_cast<std::vector<std::string>*>(target) = value.empty() ? std::vector<std::string>() : split(value, ',');
    return true;
}

// For this type min and max aren't bounds but the values to store for no and yes. Whatever
// says_no() doesn't take for a no is a yes.
bool parse_flag(const m_option_t& option, std::string_view, std::string_view value, void* target) {
    *static_cast<int*>(target) = int(says_no(value) ? option.min : option.max);
    return true;
}

bool parse_switch(const m_option_t&, std::string_view, std::string_view value, void* target) {
    *static_cast<int*>(target) = !says_no(value);
    return true;
}

// The target is the whole record, not one field: each item of the preset goes to the field it
// names. "help" lists the names and gives false too, so the option list ends there.
bool parse_preset(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    const auto& presets = *static_cast<const m_presets_t*>(option.priv);
    for (const m_preset_t* preset = presets.list; preset->name; preset++) {
        if (value != preset->name) continue;
        option_item item;
        for (std::string_view values = preset->values; !values.empty();)
            if (!take_option_item(values, ':', item) || !m_struct_set(*presets.record, target, item.name, item.value))
                return false;
        return true;
    }
    if (value == "help") {
        mp_msg(MSGT_CFGPARSER, MSGL_INFO, "Available presets for %s->%.*s:", presets.record->name, shown(name),
               name.data());
    } else {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR,
               "Option %.*s: There is no preset named %.*s\nAvailable presets are:", shown(name), name.data(),
               shown(value), value.data());
    }
    const int level = value == "help" ? MSGL_INFO : MSGL_ERR;
    for (const m_preset_t* preset = presets.list; preset->name; preset++)
        mp_msg(MSGT_CFGPARSER, level, " %s", preset->name);
    mp_msg(MSGT_CFGPARSER, level, "\n");
    return false;
}

// The value is a list of its own, whose rows have their own targets. To hold several items it
// needs quotes or a stated length, as in sub="a=1:b=2", or the outer list would end it at the
// first colon.
bool parse_subconfig(const m_option_t& option, std::string_view, std::string_view value, void*) {
    return m_option_set(static_cast<const m_option_t*>(option.priv), value);
}

bool call_function(const m_option_t& option, std::string_view, std::string_view, void*) {
    // priv has to be a function without arguments or result; nothing here can check that.
    reinterpret_cast<void (*)()>(const_cast<void*>(option.priv))();
    return true;
}

}  // namespace

const m_option_type_t m_type_int = {"Integer", true, parse_integer<int>};
const m_option_type_t m_type_float = {"Float", true, parse_real<float>};
const m_option_type_t m_type_double = {"Double", true, parse_real<double>};
const m_option_type_t m_type_string = {"String", true, parse_string};
const m_option_type_t m_type_strings = {"String list", true, parse_strings};
const m_option_type_t m_type_flag = {"Flag", false, parse_flag};
const m_option_type_t m_type_switch = {"Flag", false, parse_switch};
const m_option_type_t m_type_preset = {"Object presets", true, parse_preset};
const m_option_type_t m_type_subconfig = {"Subconfig", true, parse_subconfig};
const m_option_type_t m_type_call = {"Function", false, call_function};

const m_option_t* m_option_find(const m_option_t* table, std::string_view name, std::string_view& value) {
    for (; table && table->name; table++) {
        if (equals_ignoring_case(name, table->name)) return table;
        // "nosound" finds the switch "sound" and turns the value round, so "nosound=no" switches
        // it on. The new value goes back through the reference, and the caller must parse that
        // one.
        if (table->type == &m_type_switch && name.starts_with("no") &&
            equals_ignoring_case(name.substr(2), table->name)) {
            value = says_no(value) ? "yes" : "no";
            return table;
        }
    }
    return nullptr;
}

// Takes one item off the front of `list` and leaves the rest. The item holds views into the same
// text, which must outlive it. False means a quote without its partner, a length beyond the text,
// or something other than a separator behind the value.
bool take_option_item(std::string_view& list, char separator, option_item& item) {
    const size_t name_end = std::min(list.find_first_of(std::string{'=', separator}), list.size());
    item = {list.substr(0, name_end), {}, name_end < list.size() && list[name_end] == '='};
    // An item without "=" is complete here: its separator goes along with its name.
    list.remove_prefix(std::min(name_end + 1, list.size()));
    if (!item.has_value) return true;

    size_t start = 0, length = 0, behind = 0;
    // A value may state its length, so that it can hold separators: in "%3%a:b:x=1" the second
    // sign is at 2, the value is the three characters "a:b", and "x=1" is left. Without a number
    // between the signs it is read as a plain value.
    const size_t mark = list.starts_with('%') ? list.find('%', 1) : list.npos;
    if (list.starts_with('"') || list.starts_with('\'')) {
        const size_t quote = list.find(list.front(), 1);
        if (quote == list.npos) return false;
        start = 1, length = quote - 1, behind = quote + 1;
    } else if (mark != list.npos && read_plain(list.substr(1, mark - 1), length)) {
        start = mark + 1;
        // Compared with what is left, as start + length could overflow for a huge length.
        if (length > list.size() - start) return false;
        behind = start + length;
    } else {
        behind = length = std::min(list.find(separator), list.size());
    }
    item.value = list.substr(start, length);
    list.remove_prefix(behind);
    if (list.empty()) return true;
    // Met when a quoted or counted value has more text right behind it, such as "a"b.
    if (list.front() != separator) return false;
    list.remove_prefix(1);
    return true;
}

std::shared_ptr<void> m_struct_alloc(const m_struct_t& description) {
    if (description.create) return description.create();
    mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Struct %s needs defaults\n", description.name);
    return nullptr;
}

bool m_struct_set(const m_struct_t& description, void* record, std::string_view name, std::string_view value) {
    const m_option_t* field = m_option_find(description.fields, name, value);
    if (!field) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Struct %s doesn't have any %.*s field\n", description.name, shown(name),
               name.data());
        return false;
    }
    // The offset is in bytes, hence the char pointer. The record must be of the kind described,
    // for nothing checks it.
    if (field->type->parse(*field, name, value, static_cast<char*>(record) + field->offset)) return true;
    mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Struct %s, field %.*s parsing error: %.*s\n", description.name, shown(name),
           name.data(), shown(value), value.data());
    return false;
}

bool m_option_set(const m_option_t* table, std::string_view list) {
    option_item item;
    while (!list.empty()) {
        if (!take_option_item(list, ':', item)) return refuse("has a malformed value", item.name, list);
        const m_option_t* const row = m_option_find(table, item.name, item.value);
        if (!row) return refuse("isn't known here", item.name, item.value);
        // "name=" passes with an empty value; only a missing "=" is refused.
        if (row->type->takes_value && !item.has_value) return refuse("needs a value", item.name, item.value);
        if (!row->type->parse(*row, item.name, item.value, row->target)) return false;
    }
    return true;
}

// Gives the number of fields, 0 for an empty text, and -1 on an error, when earlier targets may
// already be changed. An empty field leaves its target alone: "4::7" sets the first and the third
// of three numbers and gives 3.
int read_arguments(const char* filter, std::string_view text, std::initializer_list<argument_target> targets) {
    int count = 0;
    for (; !text.empty(); count++) {
        const std::string_view field = text.substr(0, text.find(':'));
        // The last field may have no colon behind it, hence the limit. A colon at the very end
        // adds no further field.
        text.remove_prefix(std::min(field.size() + 1, text.size()));
        const auto read = [&](auto* target) { return read_plain(field, *target); };
        const bool too_many = count == int(targets.size());
        // too_many is tested first, since `targets` has no element at that count.
        if (!too_many && (field.empty() || std::visit(read, targets.begin()[count]))) continue;
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "[%s] '%.*s' is %s.\n", filter, shown(field), field.data(),
               too_many ? "one value too many" : "no number that fits here");
        return -1;
    }
    return count;
}
