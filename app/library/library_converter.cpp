#include "app/library/library_converter.h"

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/background.h"
#include "platform/foundation/decimal_text.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

namespace {

constexpr qint64 megabyte = 1'000'000;

void showConvertErrorMsg(ConversionOutcome outcome) {
    const QString title = outcome == ConversionOutcome::noAudio ? localized("Not Support") : QString();
    (new Alert(title, textOf(outcome), {localized("OK")}))->show();
}

}  // namespace

LibraryConverter::LibraryConverter(ViewController* list, const FolderPass& pass)
    : QObject(list), list_(list), pass_(pass) {}

LibraryConverter::~LibraryConverter() = default;

ConversionKind LibraryConverter::chooseMethod(qint64 fileSize, qint64 freeSpace, bool wantsHybrid) {
    if (wantsHybrid || freeSpace < fileSize + 10 * megabyte) return ConversionKind::hybrid;
    const qint64 maxNoPreviewConvertSize = SettingsStore::number("MinSizeForPreview") * (100 * megabyte);
    const bool previews = fileSize >= maxNoPreviewConvertSize && freeSpace >= fileSize + 300 * megabyte;
    return previews ? ConversionKind::preview : ConversionKind::wholeFile;
}

void LibraryConverter::offer(const QString& film) {
    if (conversion_) return;
    struct Sizes {
        quint64 film;
        qint64 freeSpace;
    };
    const auto look = [film] {
        return Sizes{DiskNames::sizeOf(film).untilKnown(0), LibraryFiles::freeSpaceForLibrary()};
    };
    runInBackground(this, look, [this, film, turn = ++turn_](const Sizes& sizes) {
        if (turn != turn_ || conversion_ || !list_->isVisible()) return;
        currentSourcePath_ = film;
        sourceSize_ = sizes.film;
        sliceLength_ = sizes.freeSpace >= 400 * megabyte ? 80'000'000 : 40'000'000;
        conversionKind_ = chooseMethod(qint64(sizes.film), sizes.freeSpace, SettingsStore::isOn("HybridDecoding"));
        if (conversionKind_ == ConversionKind::hybrid)
            makeFirstSlice(true);
        else
            askToConvert();
    });
}

void LibraryConverter::askToConvert() {
    auto* alert =
        new Alert(localized("Hardware Decoding"),
                  localized("Use hardware decoding? (Only support H.264 video now) This may take some minutes."),
                  {localized("Cancel"), localized("OK")});
    connect(alert, &Alert::answered, this, [this](int button) {
        if (button == 1) convertToFile(true);
    });
    alert->show(list_->view());
}

QString LibraryConverter::stem() const {
    return currentSourcePath_.left(currentSourcePath_.lastIndexOf('.'));
}

void LibraryConverter::makeFirstSlice(bool asMp4) {
    // A film that plays in slices behind the list has the folder and the converter.
    PlaybackViewController* screen = SharedState::shared()->playbackScreen();
    if (screen && screen->session().conversionKind() == ConversionKind::hybrid) screen->closeScreen();
    run(Conversion::sliceAt(currentSourcePath_, asMp4, 0));
}

void LibraryConverter::convertToFile(bool asMp4) {
    const auto earlierResult = [stem = stem()] {
        for (const char* ending : {".mp4", ".mov", "_Preview.mp4", "_Preview.mov"})
            if (DiskNames::isSurely(DiskNames::Kind::file, stem + ending)) return stem + ending;
        return QString();
    };
    runInBackground(this, earlierResult, [this, asMp4, turn = ++turn_](const QString& earlier) {
        if (turn != turn_ || conversion_ || !list_->isVisible()) return;
        if (!earlier.isEmpty())
            return (new Alert(earlier.section(u'/', -1), localized("exists."), {localized("OK")}))->show();
        const char* ending = asMp4 ? ".mp4" : ".mov";
        run(conversionKind_ == ConversionKind::preview
                ? Conversion::preview(currentSourcePath_, sourceSize_, stem() + "_Preview" + ending)
                : Conversion::wholeFile(currentSourcePath_, stem() + ending));
    });
}

void LibraryConverter::run(std::unique_ptr<Conversion> conversion) {
    conversion_ = std::move(conversion);
    convertAlertView_ = new ActivityOverlay(localized("Hardware Decoding"), list_->view());
    convertAlertView_->setParent(this);
    convertAlertView_->setCancel(localized("Cancel"));
    connect(convertAlertView_, &ActivityOverlay::cancelled, this, [this] {
        conversion_.reset();
        convertAlertView_->deleteLater();
        if (conversionKind_ == ConversionKind::hybrid) deleteSlices();
    });
    connect(conversion_.get(), &Conversion::finished, this, &LibraryConverter::conversionEnded);
    if (conversionKind_ == ConversionKind::hybrid) return;
    connect(conversion_.get(), &Conversion::progressed, convertAlertView_, [this] {
        const double percentage = conversion_->percentDone();
        convertAlertView_->setText(decimalText(percentage, 1) + " %");
        convertAlertView_->setProgress(percentage / 100);
    });
}

void LibraryConverter::conversionEnded(ConversionOutcome outcome) {
    const Slice result = conversion_->slice();
    conversion_.reset();
    delete convertAlertView_;
    const bool isHybrid = conversionKind_ == ConversionKind::hybrid;
    std::shared_ptr<const Preview> preview;
    if (outcome == ConversionOutcome::none && conversionKind_ == ConversionKind::preview)
        preview = std::make_shared<Preview>(result.path, !result.times.joint);
    if (outcome == ConversionOutcome::none && list_->isVisible()) return playConverted(result, preview);
    if (isHybrid) deleteSlices();
    if (outcome == ConversionOutcome::headerRefused && result.path.endsWith(".mp4"))
        return isHybrid ? makeFirstSlice(false) : convertToFile(false);
    if (outcome != ConversionOutcome::none) showConvertErrorMsg(outcome);
}

void LibraryConverter::playConverted(const Slice& result, const std::shared_ptr<const Preview>& preview) {
    PlayRequest request{.playlist = {result.path},
                        .conversionKind = conversionKind_,
                        .convertedFrom = currentSourcePath_,
                        .preview = preview};
    if (conversionKind_ == ConversionKind::preview) request.start = 0;
    if (conversionKind_ == ConversionKind::hybrid) {
        request.playlist = {currentSourcePath_};
        request.firstSlice = result;
        request.sliceLength = sliceLength_;
    }
    PlaybackViewController::play(request, pass_);
}
