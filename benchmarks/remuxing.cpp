// bench_remuxing FILM: copies an H.264 film into an MP4 file with the converter and with "ffmpeg -c copy", five times
// each, and prints the best times.
#include <sys/resource.h>

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <cstdio>

#include "app/convert/converter.h"

namespace {

double processorSeconds(int who) {
    rusage usage{};
    getrusage(who, &usage);
    return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

void measure(const char* name, int who, const QString& result, const std::function<int()>& copy) {
    double wall = 1e9, processor = 1e9;
    for (int round = 0; round < 5; ++round) {
        const double before = processorSeconds(who);
        QElapsedTimer clock;
        clock.start();
        if (copy() != 0) std::printf("%s failed\n", name);
        wall = std::min(wall, double(clock.nsecsElapsed()) / 1e9);
        processor = std::min(processor, processorSeconds(who) - before);
        QFile::remove(result);
    }
    std::printf("%-10s %.3f s, processor %.3f s\n", name, wall, processor);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    const QTemporaryDir folder;
    const QString result = folder.filePath("film.mp4");
    measure("converter", RUSAGE_SELF, result, [&] {
        ConvertRun run;
        return runConverter({"Vesmira", "-i", argv[1], "-codec", "copy", result.toStdString()}, run);
    });
    measure("ffmpeg", RUSAGE_CHILDREN, result, [&] {
        return QProcess::execute("ffmpeg", {"-nostdin", "-v", "error", "-i", argv[1], "-c", "copy", result});
    });
}
