// The chain: creating filters, fitting them together, and passing blocks through them.
#include "engine/audio/af.h"

#include <cstring>

#include "engine/audio/downmix.h"
#include "engine/base/mp_msg.h"

// A filter is found by name only through the table below, so a new one has to be declared here and
// listed there, before the null that ends the search.
extern const af_info_t af_info_center, af_info_channels, af_info_comp, af_info_delay, af_info_dummy, af_info_equalizer,
    af_info_export, af_info_extrastereo, af_info_format, af_info_gate, af_info_hrtf, af_info_karaoke,
    af_info_lavcac3enc, af_info_lavcresample, af_info_pan, af_info_resample, af_info_scaletempo, af_info_sinesuppress,
    af_info_stats, af_info_sub, af_info_surround, af_info_sweep, af_info_volnorm, af_info_volume;

int audio_output_channels = 2;

// clang-format off
const af_info_t* const af_filter_list[] = {
    &af_info_dummy,
    &af_info_delay,
    &af_info_channels,
    &af_info_format,
    &af_info_resample,
    &af_info_volume,
    &af_info_equalizer,
    &af_info_gate,
    &af_info_comp,
    &af_info_pan,
    &af_info_surround,
    &af_info_sub,
    &af_info_export,
    &af_info_volnorm,
    &af_info_extrastereo,
    &af_info_lavcac3enc,
    &af_info_lavcresample,
    &af_info_sweep,
    &af_info_hrtf,
    &af_info_center,
    &af_info_sinesuppress,
    &af_info_karaoke,
    &af_info_scaletempo,
    &af_info_stats,
    nullptr};
// clang-format on

af_cfg_t af_cfg;

namespace {

// These are the values of the two lowest bits of `force`, as mode() cuts them out, so they must
// stay within 0 to 3.
enum af_init_mode { AF_INIT_AUTO = 0, AF_INIT_SLOW = 1, AF_INIT_FAST = 2, AF_INIT_FORCE = 3 };

// Leaves out the AF_FORCE_FLOAT bit: a `force` of 5 is 4 + 1 and gives AF_INIT_SLOW.
int mode(const af_stream_t* s) {
    return s->cfg.force & AF_FORCE_MODE;
}

// Null gives false, so the first or last filter of an empty chain may be passed without a test.
bool is(const af_instance_t* af, const char* name) {
    return af && !strcmp(af->info->name, name);
}

// Makes a filter from "name" or "name=arguments". Null, after a message, when it can't.
af_instance_t* af_create(af_stream_t* s, const std::string& text) {
    // "volume=3:1" gives the name "volume" and the arguments "3:1". Without an equals sign
    // `equals` is npos, and substr takes the whole text as the name.
    const size_t equals = text.find('=');
    const std::string name = text.substr(0, equals);
    const af_info_t* const* info = af_filter_list;
    while (*info && name != (*info)->name) info++;

    if (!*info) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "Couldn't find audio filter '%s'\n", name.c_str());
    } else if ((*info)->flags & AF_FLAGS_NOT_REENTRANT && af_get(s, name)) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[libaf] There can only be one instance of the filter '%s' in each stream\n",
               name.c_str());
    } else {
        mp_msg(MSGT_AFILTER, MSGL_V, "[libaf] Adding filter %s \n", name.c_str());
        // Counting starts at 1, which leaves 0 free to mean "no filter" in the ids that the stream
        // keeps. The count is shared by all streams.
        static unsigned last_id = 0;
        auto* af = new af_instance_t{.info = *info, .id = ++last_id};
        // The order matters: `control` is null until open() has set it, and the arguments come
        // after the general settings. AF_UNKNOWN lies above AF_ERROR, so a filter that answers a
        // command with it is still accepted.
        if ((*info)->open(*af) == AF_OK && af->control(*af, AF_CONTROL_POST_CREATE, &s->cfg) > AF_ERROR &&
            (equals == std::string::npos ||
             af->control(*af, AF_CONTROL_COMMAND_LINE, const_cast<char*>(text.c_str() + equals + 1)) > AF_ERROR)) {
            return af;
        }
        delete af;
    }
    mp_msg(MSGT_AFILTER, MSGL_ERR, "[libaf] Couldn't create or open audio filter '%s'\n", name.c_str());
    return nullptr;
}

// Links a new filter in behind `previous`, or as the first one when that is null.
af_instance_t* link_behind(af_stream_t* s, af_instance_t* previous, af_instance_t* af) {
    // A filter that couldn't be made comes through as null and the chain stays as it was, so
    // callers need to test only the result.
    if (!af) return nullptr;
    af->prev = previous;
    // Both neighbours are read before either is changed. With no neighbour on one side, the
    // stream's own `first` or `last` is set instead.
    af->next = previous ? previous->next : s->first;
    (af->prev ? af->prev->next : s->first) = af;
    (af->next ? af->next->prev : s->last) = af;
    return af;
}

// A null `af` puts the new filter at the front, which is what an empty chain needs.
af_instance_t* af_append(af_stream_t* s, af_instance_t* af, const std::string& text) {
    return link_behind(s, af, af_create(s, text));
}

// The filter in front of `af` becomes the new one's predecessor. A null `af`, or one that is
// first, puts the new filter at the front.
af_instance_t* af_prepend(af_stream_t* s, af_instance_t* af, const std::string& text) {
    return link_behind(s, af ? af->prev : nullptr, af_create(s, text));
}

// What reaches a filter.
af_data_t input_of(const af_stream_t* s, const af_instance_t* af) {
    // Only the form of the sound counts while filters are fitted together. No block exists yet, so
    // pointer and length are cleared in this copy.
    af_data_t data = af->prev ? af->prev->data : s->input;
    data.audio = nullptr;
    data.len = 0;
    return data;
}

// Asks one filter whether it takes what reaches it. What it writes back into the copy is dropped;
// only the result is used.
int reinit_one(const af_stream_t* s, af_instance_t* af) {
    af_data_t in = input_of(s, af);
    return af->control(*af, AF_CONTROL_REINIT, &in);
}

// Puts a converter in front of a filter. It leaves again when it can't do that.
int insert_converter(af_stream_t* s, af_instance_t* af, const char* name, unsigned command, int wanted) {
    af_instance_t* const converter = af_prepend(s, af, name);
    if (!converter) return AF_ERROR;
    // The target is set before REINIT, so that the converter already knows it when it sees its
    // input. Every result but AF_OK, AF_DETACH included, takes it out again and goes to the
    // caller.
    int result = converter->control(*converter, command, &wanted);
    if (result == AF_OK) result = reinit_one(s, converter);
    if (result != AF_OK) af_remove(s, converter);
    return result;
}

// Puts converters in front of a filter that refused its input and wrote what it wants instead.
int insert_converters(af_stream_t* s, af_instance_t* af, const af_data_t& wanted) {
    bool inserted = false;
    // Channels come first. The second test calls input_of() again and so sees what the new
    // "channels" filter puts out. Six channels of s16 before a filter that wants two of float get
    // "channels" and then "format".
    if (wanted.nch != input_of(s, af).nch) {
        const int result = insert_converter(s, af, "channels", AF_CONTROL_CHANNELS, wanted.nch);
        if (result != AF_OK) return result;
        inserted = true;
    }
    if (const af_data_t in = input_of(s, af); wanted.format != in.format || wanted.bps != in.bps) {
        // Adds the width where the code lacks it: 2 bytes are 16 bits, and af_bits2fmt makes that
        // 8, which is AF_FORMAT_16BIT.
        const int format = wanted.format | af_bits2fmt(wanted.bps * 8);
        const int result = insert_converter(s, af, "format", AF_CONTROL_FORMAT_FMT, format);
        if (result != AF_OK) return result;
        inserted = true;
    }
    if (inserted) return AF_OK;
    // Reached when channels, format and width already agree, for instance when only the rate is
    // refused. Success here would make af_reinit() ask the same filter again without end.
    mp_msg(MSGT_AFILTER, MSGL_ERR,
           "[libaf] Unable to correct audio format. This error should never occur, please send a bug report.\n");
    return AF_ERROR;
}

// A chain whose filters have all left still needs one.
int fill_when_empty(af_stream_t* s) {
    if (s->first) return AF_OK;
    return af_append(s, nullptr, "dummy") ? af_reinit(s, s->first) : AF_ERROR;
}

// Tells the output what it gets where it has no wish. An error when it gets what it doesn't want.
int settle_output(af_stream_t* s) {
    // The chain must not be empty here. An unset wish is -1 for the format and 0 for channels and
    // rate; it is filled in from the last filter and then fits by itself. The width is filled in
    // together with the format and isn't compared.
    const af_data_t& last = s->last->data;
    if (s->output.format == AF_FORMAT_NOT_SET) {
        s->output.format = last.format;
        s->output.bps = last.bps;
    }
    if (!s->output.nch) s->output.nch = last.nch;
    if (!s->output.rate) s->output.rate = last.rate;
    const bool fits = last.format == s->output.format && last.nch == s->output.nch && last.rate == s->output.rate;
    return fits ? AF_OK : AF_ERROR;
}

// Ends the chain with what the output wants.
int fixup_output_format(af_stream_t* s) {
    // Channels are settled before the format, so that the conversion to the output's format stays
    // the last step. Zero channels means no wish.
    if (s->output.nch && s->last->data.nch != s->output.nch) {
        // What is only said in the middle must be heard also where no loudspeaker stands there.
        const std::string mix = downmix_filter(s->last->data.nch, s->output.nch), name = mix.empty() ? "channels" : mix;
        // A "format" at the end keeps its place, and the mixing goes in front of it.
        af_instance_t* af = is(s->last, "format") ? af_prepend(s, s->last, name) : af_append(s, s->last, name);
        int channels = s->output.nch;
        // A mixing filter brings its arguments in its text; only the plain "channels" has to be
        // told the number.
        if (!af || (mix.empty() && af->control(*af, AF_CONTROL_CHANNELS, &channels) != AF_OK)) return AF_ERROR;
        // Kept so that the next build() can take this mix out before it fits the chain anew.
        if (!mix.empty()) s->last_mix_id = af->id;
        if (af_reinit(s, af) != AF_OK) return AF_ERROR;
    }
    if (s->output.format != AF_FORMAT_NOT_SET && s->last->data.format != s->output.format) {
        // A "format" that already ends the chain gets the new target, instead of a second one
        // behind it.
        af_instance_t* af = is(s->last, "format") ? s->last : af_append(s, s->last, "format");
        // Completes the wish in the stream itself, as settle_output() compares with it later: a
        // bare AF_FORMAT_LE (1) with 2 bytes becomes 9, AF_FORMAT_S16_LE.
        s->output.format |= af_bits2fmt(s->output.bps * 8);
        int format = s->output.format;
        if (!af || af->control(*af, AF_CONTROL_FORMAT_FMT, &format) != AF_OK || af_reinit(s, af) != AF_OK) {
            return AF_ERROR;
        }
    }
    // The changes above were passed on only from the filter concerned to the end, so the whole
    // chain is asked once more before the result is compared.
    return fill_when_empty(s) == AF_OK && af_reinit(s, s->first) == AF_OK ? settle_output(s) : AF_ERROR;
}

int fixup_output_rate(af_stream_t* s) {
    int rate = s->output.rate;
    if (!rate || rate == s->last->data.rate) return AF_OK;
    // A filter already in the chain that takes the rate is used before a resampler is added. The
    // search begins at the output end.
    af_instance_t* af = af_control_any_rev(s, AF_CONTROL_RESAMPLE_RATE, &rate);
    if (!af) {
        // The slow mode resamples near the front, behind a leading "format"; otherwise it is done
        // near the end, in front of a closing "format".
        if (mode(s) == AF_INIT_SLOW) {
            af = is(s->first, "format") ? af_append(s, s->first, "lavcresample")
                                        : af_prepend(s, s->first, "lavcresample");
        } else {
            af = is(s->last, "format") ? af_prepend(s, s->last, "resample") : af_append(s, s->last, "resample");
        }
        if (!af || af->control(*af, AF_CONTROL_RESAMPLE_RATE, &rate) != AF_OK) return AF_ERROR;
        if (mode(s) == AF_INIT_FAST) {
            // For 48000 this makes "48000:0:0". The answer isn't looked at, as the rate itself has
            // been accepted above.
            std::string arguments = std::to_string(rate) + ":0:0";
            af->control(*af, AF_CONTROL_COMMAND_LINE, arguments.data());
        }
    }
    // Filters in front of this one still get the same input, so asking from here on is enough.
    return af_reinit(s, af) == AF_OK ? fill_when_empty(s) : AF_ERROR;
}

// Ids are kept instead of pointers because af_reinit() may delete a filter that has nothing to do.
// Null when it has left, and for 0, which no filter has.
af_instance_t* find_id(af_stream_t* s, unsigned id) {
    af_instance_t* af = s->first;
    while (af && af->id != id) af = af->next;
    return af;
}

// Too many channels are mixed in front of everything else. A stream may change their number on its way.
void fit_downmix(af_stream_t* s) {
    const bool coded = is_for_receiver(s->input.format);  // its "channels" only make room for the bursts
    const std::string wanted = coded ? "" : downmix_filter(s->input.nch, audio_output_channels);
    // The same text means that the mix still suits the input, so nothing is touched. Otherwise the
    // old filter leaves first; an empty text only removes it.
    if (wanted == s->downmix) return;
    af_remove(s, find_id(s, s->downmix_id));
    s->downmix = wanted;
    const af_instance_t* af = wanted.empty() ? nullptr : af_prepend(s, s->first, wanted);
    s->downmix_id = af ? af->id : 0;
}

// A slip in a filter, or one that can't work with this sound, is no reason to be silent.
void append_named(af_stream_t* s, const std::string& text) {
    // Marks the end of the chain as it was. Converters are put in front of the filter that needs
    // them, thus behind this mark, and removing from the end back to it takes them all. For an
    // empty chain the mark is 0, and everything goes.
    const unsigned last = s->last ? s->last->id : 0;
    if (af_append(s, s->last, text) && af_reinit(s, s->first) == AF_OK) return;
    while (s->last && s->last->id != last) af_remove(s, s->last);  // with its converters
    mp_msg(MSGT_AFILTER, MSGL_ERR, "Audio filter '%.200s' is left out.\n", text.c_str());
}

// Empty chains get their first filters. An error leaves one that can't be played.
int build(af_stream_t* s) {
    const bool is_new = !s->first;
    // The filter that this text stood for left with the old chain. If the text were kept,
    // fit_downmix() would take it for present and add none.
    if (is_new) s->downmix.clear();
    // It was made for the former sound and is added again by fixup_output_format() if still
    // needed. When it has left already, find_id() gives null, which af_remove() ignores.
    af_remove(s, find_id(s, s->last_mix_id));
    fit_downmix(s);
    // The listed filters are added once, to a new chain, and after the downmix, so they work on
    // the reduced number of channels.
    if (is_new)
        for (const std::string& text : s->cfg.list) append_named(s, text);
    if (!s->first && !af_append(s, nullptr, "dummy")) return AF_ERROR;
    if (af_reinit(s, s->first) != AF_OK || fill_when_empty(s) != AF_OK) return AF_ERROR;

    const bool forced = mode(s) == AF_INIT_FORCE;
    // Rate before format: whatever format the resampler puts out is then still converted for the
    // output. The forced mode adds neither and only compares.
    if (!forced && fixup_output_rate(s) != AF_OK) return AF_ERROR;
    if ((forced ? settle_output(s) : fixup_output_format(s)) == AF_OK) return AF_OK;
    mp_msg(MSGT_AFILTER, MSGL_ERR,
           "[libaf] Unable to setup filter system can not meet sound-card demands, please send a bug report. \n");
    return AF_ERROR;
}

}  // namespace

// Builds a new chain or fits an existing one to a changed input. Returns 0 or -1, not an
// af_result; after -1 the chain is empty.
int af_init(af_stream_t* s) {
    if (!s) return -1;
    s->input.audio = s->output.audio = nullptr;
    s->input.len = s->output.len = 0;
    // Mode 0 becomes 1, and the float bit stays as it is.
    if (mode(s) == AF_INIT_AUTO) s->cfg.force |= AF_INIT_SLOW;

    // Must be read before build(), which fills the chain.
    const bool is_new = !s->first;
    if (build(s) == AF_OK) return 0;
    af_uninit(s);
    // A second try makes sense only where the listed filters were just added. It starts from the
    // chain that af_uninit() emptied, so build() takes it for new.
    if (!is_new || s->cfg.list.empty()) return -1;
    mp_msg(MSGT_AFILTER, MSGL_ERR, "The device can't play what comes out of the audio filters: they are left out.\n");
    // Clears the stream's own copy; the list in `af_cfg` stays.
    s->cfg.list.clear();
    if (build(s) == AF_OK) return 0;
    af_uninit(s);
    return -1;
}

// Goes from `af` to the end, offering each filter what the one before puts out. Filters may be
// added or deleted on the way, so callers must not rely on pointers they held before.
int af_reinit(af_stream_t* s, af_instance_t* af) {
    if (!af) return af_append(s, s->first, "dummy") ? AF_ERROR : AF_UNKNOWN;
    const bool forced = mode(s) == AF_INIT_FORCE;
    while (af) {
        // The filter may write its own wish into `in`, so the true input is kept apart for an idle
        // one.
        const af_data_t reaches = input_of(s, af);
        af_data_t in = reaches;
        const int result = af->control(*af, AF_CONTROL_REINIT, &in);
        // Set anew on each pass, so a filter that was idle works again when the input calls for
        // it.
        af->idle = forced && result == AF_DETACH;
        if (af->idle) {
            // An idle filter shows its input as its output, so the next one is asked about what
            // really arrives. The neutral `mul` and `delay` keep the totals of the chain right.
            af->data.rate = reaches.rate;
            af->data.nch = reaches.nch;
            af->data.format = reaches.format;
            af->data.bps = reaches.bps;
            af->mul = 1;
            af->delay = 0;
            af = af->next;
        } else if (result == AF_OK) {
            af = af->next;
        } else if (result == AF_DETACH) {
            // Read before the filter is deleted, to find the one that has moved into its place.
            af_instance_t* previous = af->prev;
            af_remove(s, af);
            af = previous ? previous->next : s->first;
        } else if (result == AF_FALSE) {
            if (forced) {
                mp_msg(MSGT_AFILTER, MSGL_ERR,
                       "[libaf] Automatic filter insertion disabled but formats do not match. Giving up.\n");
                return AF_ERROR;
            }
            // `af` doesn't advance: the same filter is asked again, now with the converters in
            // front of it.
            if (const int converted = insert_converters(s, af, in); converted != AF_OK) return converted;
        } else {
            mp_msg(MSGT_AFILTER, MSGL_ERR,
                   "[libaf] Reinitialization did not work, audio filter '%s' returned error code %i\n", af->info->name,
                   result);
            return AF_ERROR;
        }
    }
    return AF_OK;
}

void af_uninit(af_stream_t* s) {
    while (s->first) af_remove(s, s->first);
}

// Adds a filter to a chain that is already built, near the front. Null also when it fitted but
// left again.
af_instance_t* af_add(af_stream_t* s, const std::string& text) {
    if (!s || !s->first || text.empty()) return nullptr;
    af_instance_t* af = is(s->first, "format") ? af_append(s, s->first, text) : af_prepend(s, s->first, text);
    if (!af) return nullptr;
    const unsigned id = af->id;
    const bool fits = af_reinit(s, s->first) == AF_OK && fixup_output_format(s) == AF_OK;
    af = find_id(s, id);  // it may have left already, having nothing to do
    if (fits) return af;
    // Undoes the attempt and fits the old chain together again, the output included. The caller
    // gets null however that ends.
    af_remove(s, af);
    if (fill_when_empty(s) == AF_OK && af_reinit(s, s->first) == AF_OK) fixup_output_format(s);
    return nullptr;
}

// The filter hears PRE_DESTROY while it is still linked, then is taken out and deleted. The
// neighbours aren't asked again, so a caller that goes on playing has to run af_reinit().
void af_remove(af_stream_t* s, af_instance_t* af) {
    if (!af) return;
    mp_msg(MSGT_AFILTER, MSGL_V, "[libaf] Removing filter %s \n", af->info->name);
    af->control(*af, AF_CONTROL_PRE_DESTROY, nullptr);
    (af->prev ? af->prev->next : s->first) = af->next;
    (af->next ? af->next->prev : s->last) = af->prev;
    delete af;
}

af_instance_t* af_get(af_stream_t* s, const std::string& name) {
    for (af_instance_t* af = s->first; af; af = af->next) {
        if (name == af->info->name) return af;
    }
    return nullptr;
}

// Asks from the output end towards the input and stops at the first filter that answers AF_OK.
// Null when none does.
af_instance_t* af_control_any_rev(af_stream_t* s, unsigned command, void* argument) {
    for (af_instance_t* af = s->last; af; af = af->prev) {
        if (af->control(*af, command, argument) == AF_OK) return af;
    }
    return nullptr;
}

// Each filter gets the block that the one before returned. A null or empty block ends the walk at
// once and is returned, so callers must expect both.
af_data_t* af_play(af_stream_t* s, af_data_t* data) {
    for (af_instance_t* af = s->first; af && data && data->len > 0; af = af->next) {
        if (!af->idle) data = af->play(*af, data);
    }
    return data;
}

// Output bytes for each input byte of the whole chain: from 2 to 6 channels (3) and from 16 to 32
// bits (2) makes 6.
double af_calc_filter_multiplier(af_stream_t* s) {
    double mul = 1;
    for (af_instance_t* af = s->first; af; af = af->next) mul *= af->mul;
    return mul;
}

// Each delay counts in bytes of that filter's input, so the sum is scaled by every filter it
// passes. With 100 bytes at `mul` 2, then 50 at 0.5: 200, then (200 + 50) * 0.5 = 125 bytes of
// output.
double af_calc_delay(af_stream_t* s) {
    double delay = 0;
    for (af_instance_t* af = s->first; af; af = af->next) delay = (delay + af->delay) * af->mul;
    return delay;
}

void af_help() {
    mp_msg(MSGT_AFILTER, MSGL_INFO, "Available audio filters:\n");
    for (const af_info_t* const* info = af_filter_list; *info; info++) {
        // An empty comment drops the brackets. It is read without a test, so a filter without one
        // needs "" and not null.
        if (*(*info)->comment) {
            mp_msg(MSGT_AFILTER, MSGL_INFO, "  %-15s: %s (%s)\n", (*info)->name, (*info)->info, (*info)->comment);
        } else {
            mp_msg(MSGT_AFILTER, MSGL_INFO, "  %-15s: %s\n", (*info)->name, (*info)->info);
        }
    }
}

// 0 to 8 channels are kept, 9 becomes 2. The width is always worked out anew from the format.
void af_fix_parameters(af_data_t* data) {
    if (data->nch < 0 || data->nch > AF_NCH) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "Invalid number of channels %i, assuming 2.\n", data->nch);
        data->nch = 2;
    }
    data->bps = af_fmt2bits(data->format) / 8;
}

// Leaves room for one more sample of every channel and a byte, against rounding: 4096 bytes of s16
// stereo at `mul` 1 give 4096 + 4 + 1 = 4101.
int af_lencalc(double mul, const af_data_t* data) {
    return int(data->len * mul + data->bps * data->nch + 1);
}

// Needs `mul` to be set. The buffer only grows, and growing may move it, so older pointers into it
// are void.
int af_resize_local_buffer(af_instance_t& af, const af_data_t* data) {
    const int length = af_lencalc(af.mul, data);
    if (length < 0) return AF_ERROR;
    if (size_t(length) > af.buffer.size()) {
        mp_msg(MSGT_AFILTER, MSGL_V, "[libaf] Reallocating memory in module %s, old len = %i, new len = %i\n",
               af.info->name, int(af.buffer.size()), length);
        af.buffer.resize(size_t(length));
    }
    af.data.audio = af.buffer.data();
    // The size of the whole buffer, which may be more than this block fills.
    af.data.len = int(af.buffer.size());
    return AF_OK;
}

// For a filter's answer to REINIT, once its `data` says what it wants. On a mismatch that wish
// goes back through `out`, and AF_FALSE makes af_reinit() put converters in front.
int af_test_output(af_instance_t& af, af_data_t* out) {
    if (af.data.format == out->format && af.data.bps == out->bps && af.data.rate == out->rate &&
        af.data.nch == out->nch) {
        return AF_OK;
    }
    *out = af.data;
    return AF_FALSE;
}
