// Kinds of values that only the engine's own options have.
#include <algorithm>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/control/option_table.h"
#include "engine/control/options.h"
#include "engine/video/vf.h"

// Turns the text of an option's value into what the engine stores, for kinds of values beyond
// plain numbers and strings. The parsers share one signature: they get the option's row, its name
// and its value, write through an untyped target and return false to refuse. The type objects at
// the end pair each parser with a printable name, and rows of the option table point at them. A
// request for help also returns true, so only help_given tells it from an ordinary success.
bool help_given;

namespace {

// What people can choose from answers "help" with what there is.
template <const m_option_type_t& Type>
bool parse_or_help(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    // Only a value that is exactly "help" is caught; a longer list that merely contains the word
    // goes to the wrapped type.
    if (value != "help") return Type.parse(option, name, value, target);
    // The row's priv must hold a void (*)(), as text() and list() put there; a null one would be
    // called all the same. The const_cast comes first because reinterpret_cast may not drop const.
    reinterpret_cast<void (*)()>(const_cast<void*>(option.priv))();
    help_given = true;
    return true;
}

void help_video_filters() {
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Available video filters:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_FILTERS\n");
    // The list ends with a null pointer, not with a count.
    for (const vf_info_t* const* filter = filter_list; *filter; filter++)
        mp_msg(MSGT_VFILTER, MSGL_INFO, "  %-15s: %s\n", (*filter)->name, (*filter)->info);
    mp_msg(MSGT_VFILTER, MSGL_INFO, "\n");
    help_given = true;
}

// One filter: NAME, or NAME=VALUE. A filter with a settings record takes its fields in their order or by name.
bool parse_filter(std::string_view option, const option_item& entry, vf_setting_t& setting) {
    const std::string_view name = entry.name;
    std::string_view value = entry.value;
    // These sizes are the precisions for %.*s, which takes an int; the views need not end in a
    // zero byte. A name shows at most 200 characters.
    const int option_size = int(option.size()), name_size = int(std::min<size_t>(name.size(), 200));
    const vf_info_t* const* filter = filter_list;
    while (*filter && name != (*filter)->name) filter++;
    if (!*filter) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s: %.*s doesn't exist.\n", option_size, option.data(), name_size,
               name.data());
        return false;
    }
    setting.name = name;
    const m_struct_t* record = (*filter)->opts;
    if (!record) {
        if (value == "help") {
            mp_msg(MSGT_CFGPARSER, MSGL_INFO, "Option %.*s: %.*s have no option description.\n", option_size,
                   option.data(), name_size, name.data());
            help_given = true;
        }
        // Without a record nothing can split or check the value, so it is kept whole under this
        // one key.
        if (entry.has_value) setting.args.emplace_back("_oldargs_", value);
        return true;
    }
    if (value == "help") {
        for (const m_option_t* field = record->fields; field->name; field++)
            mp_msg(MSGT_CFGPARSER, MSGL_INFO, " %-20s %s\n", field->name, field->type->name);
        help_given = true;
        return true;
    }
    const m_option_t* next = record->fields;
    // A scratch record that serves to check names and values. It is dropped on return; the filter
    // gets the texts in setting.args.
    const auto settings = m_struct_alloc(*record);
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ':', item)) return false;
        if (!item.has_value) {  // in the order of the fields; an empty one keeps its default
            if (!next->name) {
                mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s: %.*s has fewer settings.\n", option_size, option.data(),
                       name_size, name.data());
                return false;
            }
            // Only unnamed items move next. With fields a, b and c, "5::c=7" gives a=5, skips b
            // and sets c=7, while "c=7:5" sets c=7 and then a=5. The right side is built before
            // item is overwritten, so item.name is still the given text.
            item = {next++->name, item.name, true};
            if (item.value.empty()) continue;
        }
        if (!m_struct_set(*record, settings.get(), item.name, item.value)) return false;
        setting.args.emplace_back(item.name, item.value);
    }
    return true;
}

bool parse_filter_list(const m_option_t&, std::string_view name, std::string_view value, void* target) {
    if (value == "help") {
        help_video_filters();
        return true;
    }
    // Gathered apart and moved to the target at the end, so a refused list leaves the old one as
    // it was, and an accepted one replaces it.
    std::vector<vf_setting_t> settings;
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ',', item)) return false;
        // A slip in one filter is no reason not to play.
        if (vf_setting_t setting; parse_filter(name, item, setting))
            settings.push_back(std::move(setting));
        else
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Video filter '%.200s' is left out.\n", std::string(item.name).c_str());
    }
    *static_cast<std::vector<vf_setting_t>*>(target) = std::move(settings);
    return true;
}

bool parse_message_levels(const m_option_t&, std::string_view name, std::string_view value, void*) {
    // Levels take effect item by item; those before a refused item stay set.
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ':', item)) return false;
        int level = 0;
        const int module = mp_msg_module_by_name(item.name);
        if (module < 0 && item.name != "all") {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s doesn't have a suboption named %.*s\n", int(name.size()),
                   name.data(), int(std::min<size_t>(item.name.size(), 200)), item.name.data());
            return false;
        }
        // A row made up only to carry the limits -1 to 9 into the integer parser.
        const m_option_t bounds = {nullptr, nullptr, nullptr, M_OPT_RANGE, -1, 9};
        if (!m_type_int.parse(bounds, item.name, item.value, &level)) return false;
        if (module < 0)
            mp_msg_level_all = level;
        else
            mp_msg_set_level(module, level);
    }
    return true;
}

// Seconds, or hours, minutes and seconds parted by colons.
bool parse_time(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    const std::vector<std::string> parts = split(value, ':');
    if (parts.size() > 3) return m_type_double.parse(option, name, value, target);  // which refuses it
    double seconds = 0;
    for (const std::string& part : parts) {
        double number = 0;
        // The parts are parsed with an empty row, so the option's own limits are not applied to a
        // single part but to the sum below.
        if (!m_type_double.parse({}, name, part, &number)) return false;
        // "1:02:03" runs 1, then 1*60+2=62, then 62*60+3=3723. Parts may exceed 59: "1:90" is 150.
        seconds = seconds * 60 + number;
    }
    return m_type_double.parse(option, name, std::to_string(seconds), target);
}

// Also those that no filter knows, only a decoder.
bool parse_raw_format(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    if (!equals_ignoring_case(value, "hm12")) return m_type_imgfmt.parse(option, name, value, target);
    *static_cast<uint32_t*>(target) = fourcc("HM12");
    return true;
}

bool parse_include(const m_option_t&, std::string_view, std::string_view value, void*) {
    return parse_config_file(std::string(value));
}

}  // namespace

// These const objects are visible to other files only because the header declares them extern
// first.
const m_option_type_t m_type_text_or_help = {"String", true, parse_or_help<m_type_string>};
const m_option_type_t m_type_list_or_help = {"String list", true, parse_or_help<m_type_strings>};
const m_option_type_t m_type_filters = {"Object settings list", true, parse_filter_list};
const m_option_type_t m_type_message_levels = {"Message levels", true, parse_message_levels};
const m_option_type_t m_type_time = {"Time", true, parse_time};
const m_option_type_t m_type_raw_format = {"Image format", true, parse_raw_format};
const m_option_type_t m_type_include = {"Include", true, parse_include};
