#include "app/convert/conversion.h"

#include <QDir>

#include "app/data/library_files.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"

namespace {

QString convertFolder() {
    return LibraryFiles::libraryFolder() + "/.TempMP4Mov";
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
    const QFileInfo file(slice);
    return QString("%1/%2.%3").arg(file.path(), QString::number(file.baseName().toInt() % 3 + 1), file.suffix());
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

QString emptiedSliceFolderFile(bool asMp4) {
    deleteSlices();
    QDir().mkpath(convertFolder());
    return convertFolder() + (asMp4 ? "/1.mp4" : "/1.mov");
}

void deleteSlices() {
    QDir(convertFolder()).removeRecursively();
}

Conversion::Conversion(const QString& source, const QString& destination) : source_(source), destination_(destination) {
    run_->expectedSize = DiskNames::sizeOf(source);
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { run_->isCancelled = true; });
}

Conversion::~Conversion() {
    run_->isCancelled = true;
}

std::unique_ptr<Conversion> Conversion::wholeFile(const QString& source, const QString& destination) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, destination));
    conversion->start({"-i", source, "-codec", "copy"});
    return conversion;
}

std::unique_ptr<Conversion> Conversion::preview(const QString& source, const QString& destination) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, destination));
    ConvertRun& run = *conversion->run_;
    run.preview_duration = previewSeconds(run.expectedSize);
    conversion->start({"-ss", "0", "-i", source, "-codec", "copy", "-t", QString::number(run.preview_duration)});
    return conversion;
}

std::unique_ptr<Conversion> Conversion::sliceAt(const QString& source, const QString& destination, int64_t start) {
    std::unique_ptr<Conversion> conversion(new Conversion(source, destination));
    conversion->run_->beginsBeforeStart = true;
    conversion->startSlice(start, urgentSliceLength);
    return conversion;
}

std::unique_ptr<Conversion> Conversion::sliceAfter(const QString& source, const Slice& playing, int64_t length) {
    const QString next = nameAfter(playing.path);
    for (const QString& old : {next, nameAfter(next)}) QFile::remove(old);
    std::unique_ptr<Conversion> conversion(new Conversion(source, next));
    conversion->run_->mayTakeItsTime = false;
    conversion->run_->playingSliceLength = playing.times.length;
    conversion->startSlice(playing.times.nextStart, length);
    return conversion;
}

void Conversion::startSlice(int64_t from, int64_t length) {
    start({"-ss", seconds(from), "-i", source_, "-t", seconds(length), "-vcodec", "copy", "-an"});
}

void Conversion::start(const QStringList& options) {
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
    runInBackground([this, tell, arguments, run = run_] {
        runConverter(arguments, *run);
        tell([this](const ConvertRun& done) { emit finished(done.outcome); });
    });
}
