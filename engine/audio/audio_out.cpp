/*
 * Chooses the audio output driver and starts it. The caller's list is tried in order, each entry
 * being a driver name with options behind a colon, or empty for trying the whole table. The first
 * driver whose init() succeeds is returned, already running, and null means that none did. Options
 * travel through the shared `ao_subdevice`, which is written before init() is called.
 */
#include "engine/audio/audio_out.h"

#include "engine/base/mp_msg.h"
#include "engine/base/output_file.h"

extern const ao_functions_t audio_out_mpegpes, audio_out_null, audio_out_pcm;

// clang-format off
const ao_functions_t* const audio_out_drivers[] = {
    &audio_out_mpegpes,
    &audio_out_null,
    &audio_out_pcm,
    nullptr};
// clang-format on

ao_data_t ao_data;
std::string ao_subdevice;
std::vector<std::string> audio_driver_list;

namespace {

// A driver may be named by the beginning of its name.
const ao_functions_t* find_driver(const std::string& name) {
    // The first match in table order wins, so a short beginning may fit several drivers, and an
    // empty name fits the first one.
    for (const ao_functions_t* const* driver = audio_out_drivers; *driver; driver++) {
        if (std::string_view((*driver)->info->short_name).starts_with(name)) return *driver;
    }
    return nullptr;
}

const ao_functions_t* try_preferred(const std::string& entry, int rate, int channels, int format, int flags) {
    // Refused before the search, with advice of its own instead of the plain "no such driver".
    if (entry.starts_with("alsa9") || entry.starts_with("alsa1x")) {
        mp_msg(MSGT_AUDIOOUT, MSGL_FATAL, "audio_out: alsa9 and alsa1x modules were removed, use -ao alsa instead.\n");
        return nullptr;
    }
    const size_t colon = entry.find(':');
    // "pcm:x:y" gives the name "pcm" and the options "x:y", as only the first colon divides.
    const std::string name = entry.substr(0, colon);
    ao_subdevice = colon == std::string::npos ? "" : entry.substr(colon + 1);
    mp_msg(MSGT_AUDIOOUT, MSGL_V, "Trying preferred audio driver '%s', options '%s'\n", name.c_str(),
           colon == std::string::npos ? "[none]" : ao_subdevice.c_str());
    const ao_functions_t* driver = find_driver(name);
    if (!driver) {
        mp_msg(MSGT_AUDIOOUT, MSGL_WARN, "No such audio driver '%s'\n", name.c_str());
    } else if (driver->init(rate, channels, format, flags)) {
        return driver;
    } else {
        mp_msg(MSGT_AUDIOOUT, MSGL_WARN, "Failed to initialize audio driver '%s'\n", entry.c_str());
    }
    return nullptr;
}

const ao_functions_t* try_usual(int rate, int channels, int format, int flags) {
    // Options of a preferred driver that failed before must not reach the drivers tried here.
    ao_subdevice.clear();
    mp_msg(MSGT_AUDIOOUT, MSGL_V, "Trying every known audio driver...\n");
    for (const ao_functions_t* const* driver = audio_out_drivers; *driver; driver++) {
        // Order in the table is the order of preference.
        if ((*driver)->init(rate, channels, format, flags)) return *driver;
    }
    return nullptr;
}

}  // namespace

const ao_functions_t* init_best_audio_out(const std::vector<std::string>& list, int rate, int channels, int format,
                                          int flags) {
    // No list means no preference. With a list, the usual drivers get their turn only where an
    // empty entry stands.
    if (list.empty()) return try_usual(rate, channels, format, flags);
    // Restored before each entry, so a success leaves no trace of the entries that failed earlier.
    const Failure before = output_failure;
    for (const std::string& entry : list) {
        output_failure = before;  // an entry that fails only counts when no other is left
        const ao_functions_t* driver = entry.empty() ? try_usual(rate, channels, format, flags)
                                                     : try_preferred(entry, rate, channels, format, flags);
        if (driver) return driver;
    }
    return nullptr;
}

void list_audio_out() {
    mp_msg(MSGT_AUDIOOUT, MSGL_INFO, "Available audio output drivers:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_OUTPUTS\n");
    for (const ao_functions_t* const* driver = audio_out_drivers; *driver; driver++) {
        mp_msg(MSGT_AUDIOOUT, MSGL_INFO, "\t%s\t%s\n", (*driver)->info->short_name, (*driver)->info->name);
    }
    mp_msg(MSGT_AUDIOOUT, MSGL_INFO, "\n");
}
