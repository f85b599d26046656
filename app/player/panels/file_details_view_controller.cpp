#include "app/player/panels/file_details_view_controller.h"

#include <QFileInfo>
#include <thread>

#include "app/shell/picker_view_controller.h"
#include "app/shell/settings_screen.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/other_applications.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

using Record = FileSettingsRecord;

}  // namespace

FileSwitchesViewController::FileSwitchesViewController(const QString& fileUrl, quint64 fileSizeExact)
    : fileUrl_(fileUrl), fileSizeExact_(fileSizeExact) {}

View* FileSwitchesViewController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    table_ = new TableView(TableStyle::Grouped, view);
    table_->setSource(this);
    return view;
}

void FileSwitchesViewController::viewWillAppear() {
    record_ = Record::load(Record::keyOf(fileUrl_, fileSizeExact_)).value_or(Record::defaultsFor(fileUrl_));
    table_->reload();
}

void FileSwitchesViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void FileSwitchesViewController::set(Record::Field field, const QString& value) {
    const bool kept = Record::change(
        Record::keyOf(fileUrl_, fileSizeExact_), [&](Record& stored) { stored[field] = value; },
        Record::defaultsFor(fileUrl_));
    if (kept)
        record_[field] = value;
    else
        table_->reload();  // what was switched goes back
}

TableCell* FileSwitchesViewController::switchCell(TableView& table, const char* text, bool on) {
    TableCell* cell = table.cell("switch");
    cell->setStyle(CellStyle::Plain);
    cell->setText(localized(text));
    cell->setAccessory(Accessory::Switch);
    cell->switchControl()->setEnabled(true);
    cell->setChecked(on);
    return cell;
}

FileDetailsViewController::FileDetailsViewController(const QString& fileUrl, quint64 fileSizeExact,
                                                     const FolderPass& pass)
    : FileSwitchesViewController(fileUrl, fileSizeExact), pass_(pass) {
    setTitle(localized("File Details"));
}

ViewController* FileDetailsViewController::sheetFor(const QString& fileUrl, quint64 fileSizeExact,
                                                    const FolderPass& pass) {
    return new NavigationController(new FileDetailsViewController(fileUrl, fileSizeExact, pass));
}

void FileDetailsViewController::viewDidLoad() {
    setLeftItems({closeButton(this)});
    auto* open = new Button("share", localized("Open In"), ButtonStyle::Bar);
    connect(open, &Button::tapped, this, &FileDetailsViewController::openInWith);
    setRightItems({open});
}

// They show it to whoever has the device in hand.
void FileDetailsViewController::openInWith() {
    FolderDoor::openAll({fileUrl_}, pass_, [screen = QPointer(this)](const FolderPass&) {
        if (screen) screen->offerOthers();
    });
}

void FileDetailsViewController::offerOthers() {
    const auto offer = [this](const QList<OtherApplication>& others) {
        if (!isVisible()) return;
        if (others.isEmpty()) return showNotice(localized("No other application opens this file."), "close", view());
        QStringList names;
        for (const OtherApplication& other : others) names.append(other.name);
        auto* sheet =
            new ActionSheet(localized("Open In"), names + QStringList(localized("Cancel")), int(names.size()));
        connect(sheet, &ActionSheet::chosen, this, [this, others](int chosen) {
            if (chosen >= others.size()) return;
            runInBackground(
                this, [other = others[chosen], path = fileUrl_] { return openFileIn(other, path); },
                [this, name = others[chosen].name](bool started) {
                    if (!started) showNotice(localized("%1 couldn't be started.").arg(name), "close", view());
                });
        });
        sheet->show(rightItems().first());
    };
    runInBackground(
        this, [path = fileUrl_] { return otherApplicationsFor(path); }, offer);
}

int FileDetailsViewController::sectionCount() {
    return record()[Record::usePlugin] == "1" ? 1 : 3;
}

QString FileDetailsViewController::headerText(int section) {
    if (section == 0) return localized("Settings");
    return section == 1 ? localized("Flip") : QFileInfo(fileUrl_).fileName();
}

QString FileDetailsViewController::footerText(int section) {
    if (section != 2) return {};
    return localized(
        "\nHow to show external subtitle?\n"
        " 1) Put the subtitle file under the same folder as the movie, example abc.avi with abc.srt;\n"
        " 2) Select the right 'Encoding' by clicking \"CC\" button on the playing screen(Usually you need not do this "
        "with our \"Auto Detect\" method ).\n");
}

// The tag means something only in records since version 2.
QString FileDetailsViewController::videoText() const {
    const Record& file = record();
    const bool hasTag = file[Record::versionNum].toInt() > 1 && file[Record::videoFourcc] != "0";
    const QString tag = file[Record::videoFourcc], width = file[Record::imageWidth], height = file[Record::imageHeight];
    if (width == "0" && height == "0") return hasTag ? tag : "0";
    const QString size = width + 'X' + height;
    return hasTag ? tag + ", " + size : size;
}

QString FileDetailsViewController::audioText() const {
    return record()[Record::versionNum].toInt() > 1 ? record()[Record::audioFourcc] : "0";
}

TableCell* FileDetailsViewController::cellForRow(TableView& table, RowIndex row) {
    if (row.section == 0 && row.row == 1) return switchCell(table, "Audio Boost", record().isOn(Record::maxVolume));
    if (row.section == 1)
        return row.row == 0 ? switchCell(table, "Flip Horizontal", record().isOn(Record::mirrorSet))
                            : switchCell(table, "Flip Vertical", record().isOn(Record::flipSet));
    TableCell* cell = table.cell();
    cell->setStyle(CellStyle::Value);
    cell->setAccessory(row.section == 0 ? Accessory::Disclosure : Accessory::None);
    cell->setText(localized(row.section == 0 ? "Video Settings" : row.row == 0 ? "Video" : "Audio"));
    cell->setDetail(row.section == 0 ? QString() : row.row == 0 ? videoText() : audioText());
    return cell;
}

void FileDetailsViewController::rowTapped(RowIndex) {
    table_->deselect();
    goTo(new FileVideoSettingsViewController(fileUrl_, fileSizeExact_));
}

void FileDetailsViewController::rowSwitched(RowIndex row, bool on) {
    const Record::Field field = row.section == 0 ? Record::maxVolume
                                : row.row == 0   ? Record::mirrorSet
                                                 : Record::flipSet;
    set(field, on ? "1" : "0");
}

FileVideoSettingsViewController::FileVideoSettingsViewController(const QString& fileUrl, quint64 fileSizeExact)
    : FileSwitchesViewController(fileUrl, fileSizeExact) {
    setTitle(localized("Video Settings"));
}

void FileVideoSettingsViewController::viewDidLoad() {
    setRightItems({closeButton(this)});
}

TableCell* FileVideoSettingsViewController::cellForRow(TableView& table, RowIndex row) {
    if (row.row == 2) return switchCell(table, "Skip Loop Filter", record().isOn(Record::skipsLoopFilter));
    if (row.row == 3) return switchCell(table, "Skip Frame", record().isOn(Record::skipsFrames));
    if (row.row == 1) {
        const bool possible = std::thread::hardware_concurrency() >= 2;
        TableCell* cell =
            switchCell(table, "Dual-core Decoding", possible && record().isOn(Record::useMultipleThreads));
        cell->switchControl()->setEnabled(possible);
        return cell;
    }
    TableCell* cell = table.cell();
    cell->setStyle(CellStyle::Value);
    cell->setText(localized("Cache Size"));
    cell->setDetail(pickers::cacheSize().textOf(record()[Record::cacheSize]));
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void FileVideoSettingsViewController::rowTapped(RowIndex) {
    table_->deselect();
    goTo(new PickerViewController(pickers::cacheSize(), record()[Record::cacheSize],
                                  [this](const QString& size) { set(Record::cacheSize, size); }));
}

void FileVideoSettingsViewController::rowSwitched(RowIndex row, bool on) {
    constexpr Record::Field fields[] = {Record::cacheSize, Record::useMultipleThreads, Record::skipsLoopFilter,
                                        Record::skipsFrames};
    set(fields[row.row], on ? "1" : "0");
}
