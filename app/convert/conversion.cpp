#include "app/convert/conversion.h"

#include <QDir>
#include <mutex>

#include "app/data/library_files.h"
#include "platform/foundation/background.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"

namespace {

QString convertFolder() {
    return LibraryFiles::libraryFolder() + "/.TempMP4Mov";
}

// Jobs in the background overtake each other: what the slices' folder holds is up to the latest one.
std::atomic<int> latestTurn = 0;
std::mutex folderMutex;

void emptyConvertFolder(int turn) {
    const std::lock_guard lock(folderMutex);
    if (turn == latestTurn) QDir(convertFolder()).removeRecursively();
}

QString seconds(int64_t microseconds) {
    return QString::number(double(microseconds) / 1e6, 'f', 3);
}

// Long enough to be watched until the whole film is ready.
int previewSeconds(uint64_t bytes) {
    return bytes < 2'000'000'000 ? 300 : bytes < 2'500'000'000 ? 540 : bytes < 3'500'000'000 ? 720 : 900;
}

// Slices are called 1, 2 and 3 in turn.
QString nameAfter(const QString& slice) {
    const int number = QFileInfo(slice).baseName().toInt() % 3 + 1;
    return QString("%1/%2.%3").arg(QFileInfo(slice).path(), QString::number(number), QFileInfo(slice).suffix());
}

}  // namespace

QString textOf(ConversionOutcome failure) {
    switch (failure) {
        case ConversionOutcome::notH264:
            return localized("Only support H.264 video");
        case ConversionOutcome::noAudio:
            return localized("No audio found");
        case ConversionOutcome::busy:
            return localized("Another film is being converted. Try again when it is done.");
        case ConversionOutcome::diskFull:
            return localized("There isn't enough room to convert this film.");
        default:
            return localized("Can't hardware decoding this file");
    }
}

void deleteSlices() {
    runInBackground([turn = ++latestTurn] { emptyConvertFolder(turn); });
}

Conversion::Conversion(const QString& source, const QString& destination) : source_(source), destination_(destination) {
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { run_->isCancelled = true; });
}

Conversion::~Conversion() {
    run_->isCancelled = true;
}

std::unique_ptr<Conversion> Conversion::wholeFile(const QString& source, const QString& destination) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, destination));
    conversion->awake_ = std::make_unique<KeepAwake>(localized("Converting"), KeepAwake::What::device);
    conversion->start({"-i", source, "-codec", "copy"});
    return conversion;
}

std::unique_ptr<Conversion> Conversion::preview(const QString& source, uint64_t size, const QString& destination) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, destination));
    const int seconds = conversion->run_->preview_duration = previewSeconds(size);
    conversion->start({"-ss", "0", "-i", source, "-codec", "copy", "-t", QString::number(seconds)});
    return conversion;
}

std::unique_ptr<Conversion> Conversion::sliceAt(const QString& source, bool asMp4, int64_t start) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, convertFolder() + (asMp4 ? "/1.mp4" : "/1.mov")));
    conversion->run_->beginsBeforeStart = true;
    conversion->startSlice(start, urgentSliceLength, [turn = ++latestTurn] {
        emptyConvertFolder(turn);
        return QDir().mkpath(convertFolder()) || LibraryFiles::freeSpaceForLibrary() > 1'000'000;
    });
    return conversion;
}

std::unique_ptr<Conversion> Conversion::sliceAfter(const QString& source, const Slice& playing, int64_t length) {
    const QString next = nameAfter(playing.path);
    std::unique_ptr<Conversion> conversion(new Conversion(source, next));
    conversion->run_->mayTakeItsTime = false;
    conversion->run_->playingSliceLength = playing.times.length;
    conversion->startSlice(playing.times.nextStart, length, [next] {
        for (const QString& old : {next, nameAfter(next)}) QFile::remove(old);
        return true;
    });
    return conversion;
}

void Conversion::startSlice(int64_t from, int64_t length, const std::function<bool()>& makeRoom) {
    start({"-ss", seconds(from), "-i", source_, "-t", seconds(length), "-vcodec", "copy", "-an"}, makeRoom);
}

void Conversion::start(const QStringList& options, const std::function<bool()>& makeRoom) {
    std::vector<std::string> arguments{"Vesmira"};
    for (const QString& option : options) arguments.push_back(option.toStdString());
    arguments.push_back(destination_.toStdString());
    // Only the main thread cancels, so a run that isn't cancelled there still has its Conversion.
    const auto tell = [run = std::weak_ptr(run_)](std::function<void(const ConvertRun&)> call) {
        MainThread::post(qApp, [run = run.lock(), call] {
            if (!run->isCancelled) call(*run);
        });
    };
    run_->report = [this, tell] { tell([this](const ConvertRun&) { emit progressed(); }); };
    runInBackground([this, tell, arguments, makeRoom, run = run_] {
        if (makeRoom && !run->isCancelled && !makeRoom())
            run->outcome = ConversionOutcome::diskFull;
        else
            runConverter(arguments, *run);
        tell([this](const ConvertRun& done) { emit finished(done.outcome); });
    });
}
