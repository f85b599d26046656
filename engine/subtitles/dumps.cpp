// Saves subtitles in other formats than they came in. Times include the delay that is set.
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/sub_reader.h"

namespace {

// Longer results are cut to 255 characters. The writers therefore use it for numbers and fixed
// words, and append the subtitles' own text separately.
__attribute__((format(printf, 1, 2))) std::string print(const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

// Where lines are separated by new ones, an empty one would end the entry: it is left out, though it kept a place free.
std::string joined(const subtitle_t& entry, std::string_view separator) {
    std::string text;
    // A line can hold breaks of its own once its markup is gone, so it is split again and each
    // part gets the separator of the format.
    for (const std::string& line : entry.text)
        for (const std::string& part : split(ass_plain_text(line), '\n'))
            if (!part.empty() || separator != "\n") text.append(part).append(separator);
    // Takes off the separator behind the last part: "a|b|" becomes "a|b". The minimum keeps an
    // entry without text from falling below zero.
    text.resize(text.size() - std::min(text.size(), separator.size()));
    return text;
}

struct clock_time {
    int h, m, s, hundredths;
};

// Takes hundredths of a second: 366150 is 1 hour, 1 minute, 1 second and 50 hundredths. Hours
// aren't wrapped at 24.
clock_time clock_of(uint32_t time) {
    return {int(time / 360000), int(time / 6000 % 60), int(time / 100 % 60), int(time % 100)};
}

// A set with its times in hundredths of a second, as they are with the delay.
struct timed_set {
    const sub_data_t& set;
    uint32_t time(uint32_t value) const {
        // Frame 50 at 25 frames a second is 200 hundredths, and a delay of half a second makes
        // that 150.
        const double hundredths = set.sub_uses_time ? value : value * 100 / set.fps;
        // A time before the start becomes 0. The upper bound lies within 32 bits, as converting a
        // larger or negative number would be undefined.
        return uint32_t(std::clamp(hundredths - double(default_load.sub_delay) * 100, 0., 4e9));
    }
};

// The unused rate is there because all writers share the signature that the table `formats` asks
// for.
std::string srt(const sub_data_t& set, double) {
    const timed_set times = {set};
    std::string out;
    int number = 0;
    for (const subtitle_t& entry : set.subtitles) {
        const clock_time a = clock_of(times.time(entry.start)), b = clock_of(times.time(entry.end));
        // SRT wants milliseconds, so the hundredths are multiplied by ten: 50 is written as 500.
        out += print("%d\n%02d:%02d:%02d,%03d --> %02d:%02d:%02d,%03d\n", ++number, a.h, a.m, a.s, a.hundredths * 10,
                     b.h, b.m, b.s, b.hundredths * 10) +
               joined(entry, "\n") + "\n\n";
    }
    return out;
}

std::string mpsub(const sub_data_t& set, double fps) {
    const bool time = set.sub_uses_time;
    // Converts hundredths to seconds, or frames of the set to frames of the film: a set at 25 for
    // a film at 50 counts double.
    const double unit = time ? 0.01 : fps / set.fps;
    std::string out = time ? "FORMAT=TIME\n\n" : print("FORMAT=%5.2f\n\n", fps);
    // The delay goes in here once, as if an earlier entry had ended there; later entries follow by
    // themselves, being relative.
    double position = double(default_load.sub_delay) * (time ? 100 : set.fps);
    const auto number = [&](double value) {
        value *= unit;
        if (!time) return print("%ld", long(value));
        return print(std::abs(value - std::round(value)) < 0.001 ? "%.0f" : "%.2f", value);
    };
    for (const subtitle_t& entry : set.subtitles) {
        // The end is made a double before the subtraction, since the difference of two unsigned
        // numbers would wrap if the end lay before the start.
        out += number(entry.start - position) + ' ' + number(double(entry.end) - entry.start) + '\n' +
               joined(entry, "\n") + "\n\n";
        position = entry.end;
    }
    return out;
}

std::string microdvd(const sub_data_t& set, double fps) {
    // The rate that the user has set for subtitles goes before the film's.
    const double rate = sub_fps > 0 ? double(sub_fps) : fps;
    const auto frame = [&](uint32_t value) {
        // The small addition keeps a product that falls just short of a whole frame from being cut
        // to the one before. At 25 frames a second 200 hundredths are frame 50, and a delay of one
        // second makes it 25.
        return int(value * (set.sub_uses_time ? 0.01 * rate : rate / set.fps) + 0.001) -
               int(rate * double(default_load.sub_delay));
    };
    std::string out;
    for (const subtitle_t& entry : set.subtitles)
        out += print("{%d}{%d}", frame(entry.start), frame(entry.end)) + joined(entry, "|") + '\n';
    return out;
}

std::string jacosub(const sub_data_t& set, double) {
    const timed_set times = {set};
    // Tells the reader that the last part of each time is in hundredths, as clock_of() gives them.
    std::string out = "#TIMERES 100\n";
    for (const subtitle_t& entry : set.subtitles) {
        const clock_time a = clock_of(times.time(entry.start)), b = clock_of(times.time(entry.end));
        out += print("%02d:%02d:%02d.%02d %02d:%02d:%02d.%02d {~} ", a.h, a.m, a.s, a.hundredths, b.h, b.m, b.s,
                     b.hundredths) +
               joined(entry, "\\n") + '\n';
    }
    return out;
}

std::string sami(const sub_data_t& set, double) {
    const timed_set times = {set};
    std::string out =
        "<SAMI>\n"
        "<HEAD>\n"
        "\t<STYLE TYPE=\"Text/css\">\n"
        "\t<!--\n"
        "\t  P {margin-left: 29pt; margin-right: 29pt; font-size: 24pt; text-align: center; font-family: Tahoma; "
        "font-weight: bold; color: #FCDD03; background-color: #000000;}\n"
        "\t  .SUBTTL {Name: 'Subtitles'; Lang: en-US; SAMIType: CC;}\n"
        "\t-->\n"
        "\t</STYLE>\n"
        "</HEAD>\n"
        "<BODY>\n";
    for (const subtitle_t& entry : set.subtitles) {
        // Ten milliseconds to each hundredth, as the unsigned long that "%lu" takes.
        const auto milliseconds = [&](uint32_t value) { return 10ul * times.time(value); };
        // A SAMI entry stays until the next one starts, so the end is written as another entry
        // with just a blank in it.
        out += print("\t<SYNC Start=%lu>\n\t  <P>", milliseconds(entry.start)) + joined(entry, "<br>") +
               print("\n\t<SYNC Start=%lu>\n\t  <P>&nbsp;\n", milliseconds(entry.end));
    }
    return out + "</BODY>\n</SAMI>\n";
}

// Goes to the messages and not to a file. Times are shown as the set holds them, without the
// delay, in frames or hundredths; the line after the entries tells which.
void list_sub_file(const sub_data_t& set) {
    // Passing the text through "%s" keeps a percent sign in a subtitle from being read as a
    // format.
    const auto say = [](const std::string& text) { mp_msg(MSGT_SUBREADER, MSGL_INFO, "%s", text.c_str()); };
    for (const subtitle_t& entry : set.subtitles) {
        const size_t count = entry.text.size();
        say(print("%zu line%c (%u-%u)\n", count, count == 1 ? ' ' : 's', entry.start, entry.end));
        for (size_t i = 0; i < count; i++) say(print("\t\t%zu: ", i) + entry.text[i] + (i + 1 < count ? " \n " : ""));
        say("\n");
    }
    say(print("Subtitle format %s time.\n", set.sub_uses_time ? "uses" : "doesn't use"));
    say(print("Read %zu subtitles, 0 errors.\n", set.subtitles.size()));
}

// The first column is the number that dump_subtitles() is called with, and `error` is what
// perror() puts before the system's reason.
const struct {
    int type;
    const char *file, *error;
    std::string (*write)(const sub_data_t& set, double fps);
} formats[] = {
    {4, "dump.mpsub", "dump_mpsub: fopen", mpsub},      {6, "dumpsub.srt", "dump_srt: fopen", srt},
    {7, "dumpsub.sub", "dumpsub.sub: fopen", microdvd}, {8, "dumpsub.jss", "dump_jacosub: fopen", jacosub},
    {9, "dumpsub.smi", "dump_sami: fopen", sami},
};

}  // namespace

void dump_subtitles(int type, const sub_data_t& set, double fps) {
    if (type == 3) return list_sub_file(set);
    for (const auto& format : formats) {
        if (format.type != type) continue;
        FILE* file = std::fopen(format.file, "w");
        if (!file) return std::perror(format.error);
        // An unknown rate of the film counts as 25. The whole text is built in memory before any
        // of it is written.
        const std::string text = format.write(set, fps > 0 ? fps : 25);
        const bool written = std::fwrite(text.data(), 1, text.size(), file) == text.size();
        // Buffered data may reach the disk only on closing, so that result counts as well. The
        // close stands first in the condition so that it happens even after a failed write.
        if (std::fclose(file) != 0 || !written) return std::perror(format.error);
        mp_msg(MSGT_SUBREADER, MSGL_INFO, "SUB: Subtitles dumped in '%s'.\n", format.file);
    }
}
