#include "app/player/output/output_view_controller.h"

#include "app/playback/cast/cast_log.h"
#include "app/playback/cast/cast_receivers.h"
#include "app/player/output/film_output.h"
#include "platform/foundation/localization.h"
#include "platform/ui/screens/second_screen.h"

namespace {

constexpr QSize usualPanel(380, 240);
constexpr int highestList = 480;

bool hasConnection() {
    return SecondScreen::shared().otherScreen() || CastReceivers::shared().isReceiverReady();
}

}  // namespace

OutputViewController::OutputViewController(FilmOutput& output) : output_(&output) {
    setTitle(localized("TV Out"));
    setPreferredSize(usualPanel);
}

void OutputViewController::viewDidLoad() {
    table_ = new TableView(TableStyle::Grouped, view());
    table_->resize(usualPanel);
    table_->setSource(this);
    connect(output_, &FilmOutput::changed, this, &OutputViewController::reload);
    reload();
}

void OutputViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void OutputViewController::reload() {
    CastReceivers& cast = CastReceivers::shared();
    rows_.clear();
    for (const QSize mode : SecondScreen::shared().availableModes())
        rows_.prepend({Target::secondScreen, QString("TV : %1x%2").arg(mode.width()).arg(mode.height()), mode});
    if (output_->canCast() && cast.isReceiverReady())
        rows_.append({Target::receiver, "TV : " + localized("Cast Video")});
    if (!rows_.isEmpty()) rows_.prepend({Target::device, "iPad"});
    table_->reload();
    setPreferredSize(
        {usualPanel.width(), std::clamp(int(table_->contentSize().height()), usualPanel.height(), highestList)});

    // A receiver that is connected can always be left.
    const bool offersCast = cast.selectedDevice() || (output_->canCast() && !cast.devices().isEmpty());
    if (offersCast && !castButton_) {
        qCDebug(castLog, "infoView did discover device.");
        castButton_ = new Button("cast", localized("Connect to Device"));
        connect(castButton_, &Button::tapped, this, [this] { CastReceivers::shared().chooseDevice(castButton_); });
        setRightItems({castButton_});
    } else if (!offersCast && castButton_) {
        setRightItems({});
        castButton_ = nullptr;
    }
    if (!castButton_) return;
    if (cast.isReceiverReady() && !castButton_->isActive()) qCDebug(castLog, "infoView dis connect to Device.");
    castButton_->setActive(cast.isReceiverReady());
}

OutputViewController::Target OutputViewController::targetInUse() const {
    if (output_ && output_->isCasting()) return Target::receiver;
    return output_ && output_->isOnSecondScreen() ? Target::secondScreen : Target::device;
}

TableCell* OutputViewController::cellForRow(TableView& table, RowIndex index) {
    const Row& row = rows_[index.row];
    TableCell* cell = table.cell();
    cell->setStyle(CellStyle::Plain);
    cell->setText(row.text);
    cell->setAccessory(Accessory::Check);
    const bool inItsMode = row.mode.isEmpty() || row.mode == SecondScreen::shared().currentMode();
    cell->setChecked(row.target == targetInUse() && inItsMode);
    return cell;
}

QString OutputViewController::headerText(int) {
    const CastReceivers& cast = CastReceivers::shared();
    if (cast.selectedDevice() && !cast.isReceiverReady())
        return localized("Connecting to %1…").arg(CastReceivers::friendlyName(*cast.selectedDevice()));
    return hasConnection() ? QString() : localized("No Connection");
}

QString OutputViewController::footerText(int) {
    if (hasConnection()) return rows_.isEmpty() ? localized("Only MP4 and WebM films can be cast.") : QString();
    if (CastReceivers::shared().selectedDevice()) return {};  // it is being connected to
    QString hint = localized("On this device, use a cable or a Chromecast. It has no AirPlay.");
    if (output_ && !CastReceivers::shared().devices().isEmpty())
        hint += "\n\n" + (output_->canCast() ? localized("Tap the button above to choose a Chromecast.")
                                             : localized("Only MP4 and WebM films can be cast."));
    return localized(
               "You can use one of the following ways to stream content to TV:\n1) AirPlay with Mirroring on.\n"
               "2) HDMI wire + Digital AV Adapter.\n3) VGA wire + Apple VGA Adapter.\n4) Apple Composite AV.\n"
               "5) Google Chromecast.") +
           "\n\n" + localized("Tip : For AirPlay, please turn Mirroring on") + "\n\n" + hint;
}

void OutputViewController::rowTapped(RowIndex row) {
    table_->deselect();
    if (!output_) return;
    const Row chosen = rows_[row.row];
    output_->setOnSecondScreen(chosen.target == Target::secondScreen, chosen.mode);
    output_->setCasting(chosen.target == Target::receiver);
}
