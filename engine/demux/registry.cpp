// The table of container readers, and the choice among them.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/chunks.h"
#include "engine/demux/compound.h"
#include "engine/demux/demuxer.h"
#include "engine/stream/kept_bytes.h"

// Each is defined at the end of its reader's file.
extern const demuxer_desc_t demuxer_desc_mpeg_ts, demuxer_desc_mpeg_ps, demuxer_desc_mpeg_pes, demuxer_desc_mpeg_es,
    demuxer_desc_mpeg4_es, demuxer_desc_h264_es, demuxer_desc_mpeg_gxf, demuxer_desc_mpeg_ty, demuxer_desc_tv,
    demuxer_desc_avi, demuxer_desc_asf, demuxer_desc_audio, demuxer_desc_aac, demuxer_desc_rawaudio, demuxer_desc_real,
    demuxer_desc_realaudio, demuxer_desc_matroska, demuxer_desc_mov, demuxer_desc_rawvideo, demuxer_desc_mf,
    demuxer_desc_y4m, demuxer_desc_smjpeg, demuxer_desc_fli, demuxer_desc_film, demuxer_desc_roq, demuxer_desc_ogg,
    demuxer_desc_nsv, demuxer_desc_vqf, demuxer_desc_vivo, demuxer_desc_pva, demuxer_desc_lmlm4, demuxer_desc_lavf,
    demuxer_desc_lavf_preferred;

// In the order in which they are tried.
// clang-format off
const demuxer_desc_t* const demuxer_list[] = {
    &demuxer_desc_rawaudio,

    &demuxer_desc_rawvideo,

    &demuxer_desc_tv,

    &demuxer_desc_mf,

    &demuxer_desc_lavf_preferred,

    &demuxer_desc_avi,

    &demuxer_desc_y4m,

    &demuxer_desc_asf,

    &demuxer_desc_nsv,

    &demuxer_desc_real,

    &demuxer_desc_smjpeg,

    &demuxer_desc_matroska,

    &demuxer_desc_realaudio,

    &demuxer_desc_vqf,

    &demuxer_desc_mov,

    &demuxer_desc_vivo,

    &demuxer_desc_fli,

    &demuxer_desc_film,

    &demuxer_desc_roq,

    &demuxer_desc_ogg,

    &demuxer_desc_pva,

    &demuxer_desc_mpeg_ts,

    &demuxer_desc_lmlm4,

    &demuxer_desc_mpeg_ps,

    &demuxer_desc_mpeg_pes,

    &demuxer_desc_mpeg_es,

    &demuxer_desc_mpeg_gxf,

    &demuxer_desc_mpeg4_es,

    &demuxer_desc_h264_es,

    &demuxer_desc_audio,

    &demuxer_desc_mpeg_ty,

    &demuxer_desc_lavf,

    &demuxer_desc_aac,

    nullptr};
// clang-format on

std::string audio_demuxer_name, sub_demuxer_name;
std::string audio_stream, sub_stream;
// In units of 1024 bytes; 0 for no cache.
int audio_stream_cache = 0;
int extension_parsing = 1;
int hr_mp3_seek = 0;
// Does nothing until it is replaced, so a caller needs no test for null.
void (*keep_unselected_subtitle)(sh_sub_t&, const demux_packet_t&) = [](sh_sub_t&, const demux_packet_t&) {};

namespace {

// Extensions stand without the dot, and the first that fits wins. For a type that has no row in
// demuxer_list, run() finds nothing to try and goes on to the checks.
constexpr struct {
    const char* extension;
    int type;
} extensions_table[] = {
    {"vob", DEMUXER_TYPE_MPEG_PS}, {"m2v", DEMUXER_TYPE_MPEG_PS}, {"avi", DEMUXER_TYPE_AVI},
    {"asx", DEMUXER_TYPE_ASF},     {"asf", DEMUXER_TYPE_ASF},     {"wmv", DEMUXER_TYPE_ASF},
    {"wma", DEMUXER_TYPE_ASF},     {"viv", DEMUXER_TYPE_VIVO},    {"vivo", DEMUXER_TYPE_VIVO},
    {"rm", DEMUXER_TYPE_REAL},     {"rmvb", DEMUXER_TYPE_REAL},   {"ra", DEMUXER_TYPE_REAL},
    {"y4m", DEMUXER_TYPE_Y4M},     {"mp3", DEMUXER_TYPE_AUDIO},   {"wav", DEMUXER_TYPE_AUDIO},
    {"flac", DEMUXER_TYPE_AUDIO},  {"fla", DEMUXER_TYPE_AUDIO},   {"ogg", DEMUXER_TYPE_OGG},
    {"ogm", DEMUXER_TYPE_OGG},     {"xm", DEMUXER_TYPE_XMMS},     {"mod", DEMUXER_TYPE_XMMS},
    {"s3m", DEMUXER_TYPE_XMMS},    {"it", DEMUXER_TYPE_XMMS},     {"mid", DEMUXER_TYPE_XMMS},
    {"midi", DEMUXER_TYPE_XMMS},   {"nsv", DEMUXER_TYPE_NSV},     {"nsa", DEMUXER_TYPE_NSV},
    {"mpc", DEMUXER_TYPE_MPC},     {"302", DEMUXER_TYPE_LAVF},    {"264", DEMUXER_TYPE_H264_ES},
    {"26l", DEMUXER_TYPE_H264_ES}, {"ac3", DEMUXER_TYPE_LAVF},    {"ape", DEMUXER_TYPE_LAVF},
    {"apl", DEMUXER_TYPE_LAVF},    {"eac3", DEMUXER_TYPE_LAVF},   {"mac", DEMUXER_TYPE_LAVF},
    {"str", DEMUXER_TYPE_LAVF},    {"cdg", DEMUXER_TYPE_LAVF},
};

// One run of the choice for one stream, with the types that checks and the extension have already sent it to.
struct choice {
    // One choice serves the whole search, nested runs included, so that they share `redirected`
    // and `named`. `filename` and `load` are references and must outlast it.
    stream_t* stream;
    int audio_id, video_id, sub_id;
    const std::string& filename;
    const load_record_t& load;
    bool named;  // the user asked for the type that the run begins with
    std::vector<int> redirected = {};

    // A check may answer the same foreign type again while that type is being tried: once is enough.
    bool may_go_to(int type) {
        // Nested runs come to an end because a type passes here only once: two checks that answer
        // with each other's type can't go on for ever.
        if (std::find(redirected.begin(), redirected.end(), type) != redirected.end()) return false;
        redirected.push_back(type);
        return true;
    }
    demuxer_t* probe(const demuxer_desc_t& row, bool force, int& answer);
    demuxer_t* probe_all(bool careful, int& file_format);
    demuxer_t* run(int file_format, bool force);
};

// The opened demuxer when the row accepts the stream, an unopened one for a playlist, else null and the answer.
demuxer_t* choice::probe(const demuxer_desc_t& row, bool force, int& answer) {
    demuxer_t* demuxer = new_demuxer(stream, row.type, audio_id, video_id, sub_id, filename);
    demuxer->load = &load;
    demuxer->forced = named;
    // A row without a check takes the stream as it is. With `force` the check still runs, but its
    // answer is replaced, even when it was a playlist.
    answer = row.check_file ? row.check_file(*demuxer) : row.type;
    if (force) answer = row.type;
    if (answer == DEMUXER_TYPE_PLAYLIST) return demuxer;
    if (answer == row.type) {
        mp_msg(MSGT_DEMUXER, MSGL_INFO, "%s file format detected.\n", row.shortdesc);
        // When open() gives null after a good check, the answer stays the row's own type unless
        // the reader has declined; that tells probe_all() that the file was recognised but
        // couldn't be opened.
        demuxer_t* opened = row.open ? row.open(*demuxer) : demuxer;
        if (opened) {
            opened->file_format = row.type;
            return opened;
        }
    }
    // The foreign answer makes the callers redirect to lavf instead of ending with this row's
    // failure.
    if (demuxer->declined) answer = DEMUXER_TYPE_LAVF;  // before a loose check takes it for something else
    free_demuxer(demuxer);
    return nullptr;
}

// One pass over the list: with `careful` over the rows that have safe_check set, otherwise over
// the rest. Rows without a check would accept anything, so they are reached only by their type.
// file_format carries back to run() whether something was recognised.
demuxer_t* choice::probe_all(bool careful, int& file_format) {
    for (auto row = demuxer_list; *row; row++) {
        const demuxer_desc_t& desc = **row;
        if (bool(desc.safe_check) != careful || !desc.check_file) continue;
        int answer;
        if (demuxer_t* demuxer = probe(desc, false, answer)) return demuxer;
        if (answer == desc.type) {
            file_format = answer;  // recognised but broken: the extension has nothing to add
        } else if (answer && may_go_to(answer)) {
            if (demuxer_t* demuxer = run(answer, false)) return demuxer;
            // Also clears what an earlier row had recognised, so run() may still go by the
            // extension.
            file_format = 0;
        }
    }
    return nullptr;
}

// With a type, only the first row of that type is asked, and its failure is final unless the
// answer names another type that hasn't been tried: nothing else is probed. Without a type, or
// when no row has it, the careful checks come first, then the extension, then the loose checks.
demuxer_t* choice::run(int file_format, bool force) {
    if (file_format) {
        for (auto row = demuxer_list; *row; row++) {
            if ((*row)->type != file_format) continue;
            int answer;
            demuxer_t* demuxer = probe(**row, force, answer);
            if (demuxer || !answer || answer == file_format || !may_go_to(answer)) return demuxer;
            return run(answer, false);
        }
    }
    // From here on types are guesses, so the demuxers that probe() makes are no longer marked as
    // forced.
    named = false;
    if (demuxer_t* demuxer = probe_all(true, file_format)) return demuxer;
    // A file a.avi that no careful check knows is tried as AVI; when that fails, the loose checks
    // follow. A type that a check has already sent the run to isn't tried again.
    if (!filename.empty() && !file_format && extension_parsing) {
        int type = demuxer_type_by_filename(filename);
        if (type && may_go_to(type)) {
            if (demuxer_t* demuxer = run(type, false)) return demuxer;
            mp_msg(MSGT_DEMUXER, MSGL_V, "demuxer: continue fuzzy content-based format guessing...\n");
        }
    }
    return probe_all(false, file_format);
}

demuxer_t* demux_open_stream(stream_t* stream, int named_type, int hinted_type, bool force, int audio_id, int video_id,
                             int sub_id, const std::string& filename, const load_record_t& load) {
    // A named type goes before the hint. An unknown name, -1, isn't 0 either, so the hint is
    // passed over then too, but the demuxer doesn't count as forced.
    demuxer_t* demuxer = choice{stream, audio_id, video_id, sub_id, filename, load, named_type > 0}.run(
        named_type ? named_type : hinted_type, force);
    if (!demuxer || demuxer->type == DEMUXER_TYPE_PLAYLIST || !demuxer->video->sh) return demuxer;
    auto& sh = static_cast<sh_video_t&>(*demuxer->video->sh);
    if (sh.bih) {
        // i_bps counts bytes: 125000 prints as 1000.0 kbps and 122.1 kbyte/s.
        mp_msg(MSGT_DEMUX, MSGL_INFO, "VIDEO:  [%.4s]  %dx%d  %dbpp  %5.3f fps  %5.1f kbps (%4.1f kbyte/s)\n",
               reinterpret_cast<const char*>(&sh.bih->biCompression), sh.bih->biWidth, sh.bih->biHeight,
               sh.bih->biBitCount, sh.fps, sh.i_bps * 0.008f, sh.i_bps / 1024.0f);
    }
    return demuxer;
}

// 0 for no wish, -1 after a message when there is no such reader.
int type_by_name(const std::string& text, const char* option, bool& force) {
    force = text.starts_with('+');
    // Skips the '+' when there is one. A '+' alone returns 0 with `force` set, which then applies
    // to the hinted type.
    const char* name = text.c_str() + force;
    if (!*name) return 0;
    char* end;
    // Base 0 also takes hex and octal: 0x10 is 16 and 010 is 8. The number must be the whole text,
    // so "3x" isn't read as type 3.
    const long type = strtol(name, &end, 0);
    for (auto row = demuxer_list; *row; row++)
        if (!strcmp(name, (*row)->name) || (!*end && (*row)->type == type)) return (*row)->type;
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "-%s %s does not exist.\n", option, text.c_str());
    return -1;
}

// A separate file for the sound or the subtitles. `why_not` tells whoever has asked for it which one is missing.
stream_ptr open_part(const std::string& url, const char* kind, const load_record_t& load, int& file_format,
                     Failure& why_not) {
    stream_ptr stream(open_stream(url, &file_format, nullptr, engine_abort_token(), load));
    if (stream) return stream;
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "Cannot open %s stream: %s\n", kind, masked_url(url).c_str());
    // demux_open() passes the main stream's error here, so the reason reaches whoever opened the
    // film.
    why_not = {FailureCode::systemError, masked_url(url) + " can't be opened"};
    return nullptr;
}

// A movie whose index follows its pictures, on a stream that can't go back, and larger than what could be kept of it
// until then. Its header says so; nobody has to fetch it all to find out.
bool must_be_saved(stream_t* stream) {
    if (!stream->fill_buffer || stream->flags & MP_STREAM_SEEK_BW) return false;
    bool result = false;
    // Small atoms of these kinds are passed over; the first other one, or one of 65536 bytes or
    // more, decides. If it is mdat, no index has come before the pictures.
    constexpr uint32_t before[] = {fourcc("ftyp"), fourcc("wide"), fourcc("free"), fourcc("skip")};
    chunk_walker atoms(stream, chunk_layout::atom);
    auto atom = atoms.next();
    while (atom && atom->size < 65536 && std::ranges::find(before, atom->id) != std::end(before)) atom = atoms.next();
    if (atom && atom->id == fourcc("mdat")) result = atom->size > kept_bytes::room();
    // Back to the start, or the checks that follow would begin behind the atoms read here.
    stream_seek(stream, stream->start_pos);
    return result;
}

// A movie whose index hasn't come yet, or not all of it: it often follows the pictures.
bool awaits_index(stream_t* stream) {
    bool is_movie = false, has_index = false;
    for (chunk_walker atoms(stream, chunk_layout::atom); auto atom = atoms.next();) {
        const bool is_index = atom->id == fourcc("moov");
        is_movie |= is_index || atom->id == fourcc("mdat");
        // Assigned anew for each atom: a moov of which less is there than its stated size makes
        // the file a movie but doesn't count as its index.
        has_index = is_index && atom->stated_size == uint64_t(atom->size);
        if (has_index) break;  // there may be thousands of fragments behind it
    }
    stream_seek(stream, stream->start_pos);
    // Without moov or mdat it is another container, and opening goes on.
    return is_movie && !has_index;
}

bool cache_audio_stream(stream_t* stream, const load_record_t& load) {
    if (!audio_stream_cache) return true;
    // Widened before the product, so that it can't overflow an int; 512 gives 524288 bytes.
    int64_t size = int64_t(audio_stream_cache) * 1024;
    if (stream_enable_cache(stream, size, int64_t(size * (load.stream_cache_min_percent / 100)),
                            int64_t(size * (load.stream_cache_seek_min_percent / 100))))
        return true;
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "Can't enable audio stream cache\n");
    return false;
}

}  // namespace

int demuxer_type_by_filename(const std::string& filename) {
    // Goes by the last dot, wherever it stands: Film.RMVB gives RMVB, which fits rmvb. A name
    // without a dot, or with an ending that isn't in the table, gives 0.
    size_t dot = filename.rfind('.');
    if (dot == std::string::npos) return 0;
    const char* extension = filename.c_str() + dot + 1;
    mp_msg(MSGT_OPEN, MSGL_V, "Searching demuxer type for filename %s ext: .%s\n", masked_url(filename).c_str(),
           extension);
    for (const auto& row : extensions_table) {
        if (!equals_ignoring_case(extension, row.extension)) continue;
        mp_msg(MSGT_OPEN, MSGL_V, "Trying demuxer %d based on filename extension\n", row.type);
        return row.type;
    }
    return 0;
}

// Refusals that need only a look at the stream come first. Then the separate files are opened, the
// main reader is chosen, the readers of the parts follow, and what has opened is joined. Null
// comes with a reason in stream->error for the two refusals and for a part that can't be opened.
demuxer_t* demux_open(stream_t* stream, int file_format, int audio_id, int video_id, int sub_id,
                      const std::string& filename, const load_record_t& load) {
    bool force, audio_force, sub_force;
    if (must_be_saved(stream)) {
        stream->error = FailureCode::notStreamable;
        return nullptr;
    }
    if (load.lacks_rest() && awaits_index(stream)) {
        stream->error = FailureCode::restMissing;
        return nullptr;
    }
    // A name that doesn't exist gives a message and -1, but doesn't stop the opening.
    int type = type_by_name(load.demuxer_name, "demuxer", force);
    int audio_type = type_by_name(audio_demuxer_name, "audio-demuxer", audio_force);
    int sub_type = type_by_name(sub_demuxer_name, "sub-demuxer", sub_force);

    // These own the parts until their readers have opened, so each early return lets go of them,
    // the one for a playlist too.
    stream_ptr audio_source, sub_source;
    int audio_format = 0, sub_format = 0;
    if (!audio_stream.empty()) {
        audio_source = open_part(audio_stream, "audio", load, audio_format, stream->error);
        // Unlike a missing reader further down, a part that can't be opened or cached stops the
        // whole opening.
        if (!audio_source || !cache_audio_stream(audio_source.get(), load)) return nullptr;
    }
    if (!sub_stream.empty()) {
        sub_source = open_part(sub_stream, "subtitle", load, sub_format, stream->error);
        if (!sub_source) return nullptr;
    }

    // -2 takes the place of an id whose kind comes from another file. The parts get it too, for
    // the two kinds that they aren't opened for.
    demuxer_t* main = demux_open_stream(stream, type, file_format, force, audio_source ? -2 : audio_id, video_id,
                                        sub_source ? -2 : sub_id, filename, load);
    if (!main || main->type == DEMUXER_TYPE_PLAYLIST) return main;  // each of its films gets the separate files
    demuxer_t *audio = nullptr, *sub = nullptr;
    if (audio_source) {
        audio = demux_open_stream(audio_source.get(), audio_type, audio_format, audio_force, audio_id, -2, -2,
                                  audio_stream, load);
        // The film goes on without this part; audio_source still owns the stream and closes it on
        // return.
        if (!audio) {
            mp_msg(MSGT_DEMUXER, MSGL_WARN, "Failed to open audio demuxer: %s\n", masked_url(audio_stream).c_str());
        } else {
            audio_source.release();  // now the compound's
            audio->hr_mp3_seek = audio->audio->sh && audio->audio->sh->format == 0x55;
        }
    }
    if (sub_source) {
        sub = demux_open_stream(sub_source.get(), sub_type, sub_format, sub_force, -2, -2, sub_id, sub_stream, load);
        if (!sub)
            mp_msg(MSGT_DEMUXER, MSGL_WARN, "Failed to open subtitle demuxer: %s\n", masked_url(sub_stream).c_str());
        else
            sub_source.release();
    }
    // main stands in for a part that is absent. With neither part nothing is joined, and the
    // result is main itself.
    demuxer_t* result = audio || sub ? join_demuxers(main, audio ? audio : main, sub ? sub : main) : main;

    // A user's setting of 0 or more wins. Below 0 the reader decides, unless force_fps is set.
    // This comes after the joining, so that for joined files the compound is asked and marked.
    result->video->correct_pts =
        user_correct_pts < 0 ? !force_fps && demux_control(result, DEMUXER_CTRL_CORRECT_PTS, nullptr) == DEMUXER_CTRL_OK
                             : user_correct_pts > 0;
    return result;
}

void demuxer_help() {
    mp_msg(MSGT_DEMUXER, MSGL_INFO, "Available demuxers:\n");
    mp_msg(MSGT_DEMUXER, MSGL_INFO, " demuxer:  type  info:  (comment)\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_DEMUXERS\n");
    for (auto row = demuxer_list; *row; row++) {
        const demuxer_desc_t& desc = **row;
        // A reader's comment may be empty but not null, since its first character is read here.
        if (*desc.comment)
            mp_msg(MSGT_DEMUXER, MSGL_INFO, "%10s  %2d   %s (%s)\n", desc.name, desc.type, desc.info, desc.comment);
        else
            mp_msg(MSGT_DEMUXER, MSGL_INFO, "%10s  %2d   %s\n", desc.name, desc.type, desc.info);
    }
}
