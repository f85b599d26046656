#include "app/library/library_converter.h"

#include <QDir>
#include <QFileInfo>

#include "app/data/kavendor_utility.h"
#include "app/data/settings_store.h"
#include "app/player/play_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/decimal_text.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

namespace {

constexpr qint64 megabyte = 1'000'000;
enum Tag { questionTag = 5000, existsTag = 6001, errorTag = 6002 };

void showConvertErrorMsg(ConvertErrno outcome) {
    const QString title = outcome == ConvertErrno::noAudio ? localized("Not Support") : QString();
    (new Alert(title, textOf(outcome), {localized("OK")}, errorTag))->show();
}

}  // namespace

LibraryConverter::LibraryConverter(ViewController* list) : QObject(list), list_(list) {}

LibraryConverter::~LibraryConverter() = default;

ConvertMethod LibraryConverter::chooseMethod(qint64 fileSize, qint64 freeSpace, bool wantsHybrid) {
    if (wantsHybrid || freeSpace < fileSize + 10 * megabyte) return ConvertMethod::hybrid;
    const qint64 maxNoPreviewConvertSize = SettingsStore::number("MinSizeForPreview") * (100 * megabyte);
    const bool previews = fileSize >= maxNoPreviewConvertSize && freeSpace >= fileSize + 300 * megabyte;
    return previews ? ConvertMethod::preview : ConvertMethod::wholeFile;
}

void LibraryConverter::offer(const QString& film) {
    if (conversion_) return;
    currentSourcePath_ = film;
    const qint64 freeSpace = KavendorUtility::getFreeSpace();
    convert_duration_time_ = freeSpace >= 400 * megabyte ? 80'000'000 : 40'000'000;
    useConvertMethod_ = chooseMethod(qint64(DiskNames::sizeOf(film)), freeSpace, SettingsStore::isOn("HybridDecoding"));
    if (useConvertMethod_ == ConvertMethod::hybrid)
        doConvertProgress(true);
    else
        show_alert_convert();
}

void LibraryConverter::show_alert_convert() {
    auto* alert =
        new Alert(localized("Hardware Decoding"),
                  localized("Use hardware decoding? (Only support H.264 video now) This may take some minutes."),
                  {localized("Cancel"), localized("OK")}, questionTag);
    connect(alert, &Alert::answered, this, [this](int button) {
        if (button == 1) doConvert(true);
    });
    alert->show(list_->view());
}

QString LibraryConverter::stem() const {
    return currentSourcePath_.left(currentSourcePath_.lastIndexOf('.'));
}

bool LibraryConverter::checkConvertFileExist() const {
    for (const char* ending : {".mp4", ".mov", "_Preview.mp4", "_Preview.mov"}) {
        const QString result = stem() + ending;
        if (DiskNames::kindOf(result) != DiskNames::Kind::file) continue;
        (new Alert(result.section(u'/', -1), localized("exists."), {localized("OK")}, existsTag))->show();
        return true;
    }
    return false;
}

void LibraryConverter::doConvertProgress(bool asMp4) {
    // A film that plays in slices behind the list has the folder and the converter.
    PlayViewController* screen = VesmiraAppDelegate::sharedAppDelegate()->globalPlayViewController();
    if (screen && screen->session().currentConvertIndex() == ConvertMethod::hybrid) screen->closeScreen();
    const QString slice = newFirstSlicePath(asMp4);
    const bool isFull = !QFileInfo(slice).dir().exists() && KavendorUtility::getFreeSpace() < megabyte;
    if (isFull) return showConvertErrorMsg(ConvertErrno::diskFull);
    run(Conversion::sliceAt(currentSourcePath_, slice, 0));
}

void LibraryConverter::doConvert(bool asMp4) {
    if (checkConvertFileExist()) return;
    const char* ending = asMp4 ? ".mp4" : ".mov";
    run(useConvertMethod_ == ConvertMethod::preview
            ? Conversion::preview(currentSourcePath_, stem() + "_Preview" + ending)
            : Conversion::wholeFile(currentSourcePath_, stem() + ending));
}

void LibraryConverter::run(std::unique_ptr<Conversion> conversion) {
    conversion_ = std::move(conversion);
    convertAlertView_ = new ActivityOverlay(localized("Hardware Decoding"), list_->view());
    convertAlertView_->setParent(this);
    convertAlertView_->setCancel(localized("Cancel"));
    connect(convertAlertView_, &ActivityOverlay::cancelled, this, [this] {
        conversion_.reset();
        convertAlertView_->deleteLater();
        if (useConvertMethod_ == ConvertMethod::hybrid) deleteConvertFolder();
    });
    connect(conversion_.get(), &Conversion::finished, this, &LibraryConverter::convertFinish);
    if (useConvertMethod_ == ConvertMethod::hybrid) return;
    connect(conversion_.get(), &Conversion::progressed, convertAlertView_, [this] {
        const double percentage = conversion_->convertPercentage();
        convertAlertView_->setText(decimalText(percentage, 1) + " %");
        convertAlertView_->setProgress(percentage / 100);
    });
}

void LibraryConverter::convertFinish(ConvertErrno outcome) {
    const Slice result = conversion_->slice();
    conversion_.reset();
    delete convertAlertView_;
    const bool isHybrid = useConvertMethod_ == ConvertMethod::hybrid;
    if (outcome == ConvertErrno::none && list_->isVisible()) return customPlayMovie(result);
    if (isHybrid) deleteConvertFolder();
    if (outcome == ConvertErrno::headerRefused && result.path.endsWith(".mp4"))
        return isHybrid ? doConvertProgress(false) : doConvert(false);
    if (outcome != ConvertErrno::none) showConvertErrorMsg(outcome);
}

void LibraryConverter::customPlayMovie(const Slice& result) {
    PlayRequest request{
        .playlist = {result.path}, .currentConvertIndex = useConvertMethod_, .originalConvertPath = currentSourcePath_};
    if (useConvertMethod_ == ConvertMethod::preview) request.start = 0;
    if (useConvertMethod_ == ConvertMethod::hybrid) {
        request.playlist = {currentSourcePath_};
        request.firstSlice = result;
        request.convert_duration_time = convert_duration_time_;
    }
    VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    application->currentPlaylistIndex = application->currentPlaylistDetailIndex = -1;
    PlayViewController* screen = PlayViewController::play(request);
    if (useConvertMethod_ == ConvertMethod::hybrid && screen->session().way() != Way::hybrid) deleteConvertFolder();
}
