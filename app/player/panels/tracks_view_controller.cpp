#include "app/player/panels/tracks_view_controller.h"

#include "platform/foundation/localization.h"

namespace {

const char* titleOf(TracksPanelPart category) {
    switch (category) {
        case TracksPanelPart::video:
            return "Video";
        case TracksPanelPart::audio:
            return "Audio Track";
        case TracksPanelPart::subtitles:
            break;
    }
    return "Subtitle Settings";
}

constexpr int panelWidth = 380, highestPanel = 560;
constexpr const char* channels[] = {"Left", "Mix", "Right"};

}  // namespace

TracksViewController::TracksViewController(const PlayerTracks& tracks, const InfoState& state, TracksPanelPart category)
    : tracks_(tracks), state_(state), category_(category) {
    setTitle(localized(titleOf(category)));
}

View* TracksViewController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    table_ = new TableView(TableStyle::Grouped, view);
    table_->resize(panelWidth, 0);
    table_->setSource(this);
    tracksChanged();
    return view;
}

void TracksViewController::viewDidLayout() {
    const int width = table_->width();
    table_->setGeometry(view()->rect());
    if (table_->width() != width) tracksChanged();  // texts take more lines, or fewer
}

void TracksViewController::setState(const InfoState& state) {
    state_ = state;
    tracksChanged();
}

void TracksViewController::tracksChanged() {
    if (!table_) return;
    table_->reload();
    setPreferredSize({panelWidth, std::min(highestPanel, int(table_->contentSize().height()))});
}

void TracksViewController::setPanelShown(NudgePanel panel, bool shown) {
    shownPanels_[int(panel)] = shown;
    tracksChanged();
}

QList<TracksViewController::Section> TracksViewController::sections() const {
    if (state_.onlyTracks) return {category_ == TracksPanelPart::audio ? Section::audio : Section::subtitles};
    switch (category_) {
        case TracksPanelPart::video:
            return {Section::video, Section::speed};
        case TracksPanelPart::audio:
            if (!state_.canBalance) return {Section::audio, Section::audioDelay};
            return {Section::audio, Section::channel, Section::audioDelay};
        case TracksPanelPart::subtitles:
            break;
    }
    if (tracks_.hasExternalTextSub) return {Section::subtitles, Section::encoding, Section::others};
    return {Section::subtitles, Section::others};
}

const QStringList& TracksViewController::tracksOf(Section section) const {
    static const QStringList none;
    switch (section) {
        case Section::video:
            return tracks_.videoTracks;
        case Section::audio:
            return tracks_.soundTracks;
        case Section::subtitles:
            return tracks_.subtitleTracks;
        default:
            return none;
    }
}

int TracksViewController::selectedIn(Section section) const {
    return section == Section::video   ? tracks_.selectedVideoID
           : section == Section::audio ? tracks_.selectedAudioID
                                       : tracks_.selectedSubID;
}

int TracksViewController::rowCount(int index) {
    const Section section = sections()[index];
    switch (section) {
        case Section::channel:
            return 3;
        case Section::others:
            return 2;
        case Section::speed:
        case Section::audioDelay:
        case Section::encoding:
            return 1;
        default:
            return int(tracksOf(section).size() / 2);
    }
}

QString TracksViewController::headerText(int index) {
    switch (sections()[index]) {
        case Section::video:
            return localized("Video");
        case Section::speed:
            return localized("Speed");
        case Section::audio:
            return localized("Audio Track");
        case Section::channel:
            return localized("Audio Channel");
        case Section::audioDelay:
            return localized("Audio Delay");
        case Section::subtitles:
            return localized("Subtitle Track");
        case Section::encoding:
            return localized("Encoding");
        case Section::others:
            break;
    }
    return localized("Others");
}

QString TracksViewController::footerText(int index) {
    if (sections()[index] != Section::others) return {};
    return localized(
        "Tips : One finger to adjust subtitle position on the play screen; Pinch to adjust subtitle size.");
}

TableCell* TracksViewController::cellForRow(TableView& table, RowIndex index) {
    const Section section = sections()[index.section];
    TableCell* cell = table.cell();
    cell->setStyle(CellStyle::Plain);
    const auto showSwitch = [&](const char* text, bool on) {
        cell->setText(localized(text));
        cell->setAccessory(Accessory::Switch);
        cell->setChecked(on);
        return cell;
    };
    switch (section) {
        case Section::speed:
            return showSwitch("Show Speed Panel", shownPanels_[int(NudgePanel::speed)]);
        case Section::audioDelay:
            return showSwitch("Show Audio Delay Panel", shownPanels_[int(NudgePanel::audioDelay)]);
        case Section::others:
            return index.row == 0
                       ? showSwitch("Lock Subtitle Position & Size", state_.areSubtitlesLocked)
                       : showSwitch("Show Subtitle Delay Panel", shownPanels_[int(NudgePanel::subtitleDelay)]);
        case Section::encoding:
            cell->setText(state_.encoding);
            cell->setAccessory(Accessory::Disclosure);
            return cell;
        case Section::channel:
            cell->setText(localized(channels[index.row]));
            cell->setAccessory(Accessory::Check);
            cell->setChecked(index.row == state_.balance + 1);
            return cell;
        default:
            break;
    }
    const QStringList& tracks = tracksOf(section);
    const QString &id = tracks[2 * index.row], &name = tracks[2 * index.row + 1];
    // The ways to play have different ids for the same track.
    cell->setText(name == id ? localized("Subtitle") + ' ' + QString::number(index.row) : name);
    cell->setAccessory(Accessory::Check);
    cell->setChecked(id.toInt() == selectedIn(section));
    return cell;
}

bool TracksViewController::canTap(RowIndex row) {
    const Section section = sections()[row.section];
    return section != Section::speed && section != Section::audioDelay && section != Section::others;
}

void TracksViewController::rowTapped(RowIndex index) {
    table_->deselect();
    const Section section = sections()[index.section];
    if (section == Section::encoding) {
        emit encodingTapped();
    } else if (section == Section::channel) {
        state_.balance = index.row - 1;
        emit balanceChosen(state_.balance);
    } else {
        trackTapped(section, index.row);
    }
    table_->reload();
}

void TracksViewController::trackTapped(Section section, int row) {
    const QStringList& tracks = tracksOf(section);
    if (2 * row + 1 >= tracks.size()) return;
    const int id = tracks[2 * row].toInt();
    if (section == Section::subtitles)
        emit trackChosen(TrackKind::subtitles, id);
    else if (tracks.size() > 2)  // else it is the only one
        emit trackChosen(section == Section::video ? TrackKind::video : TrackKind::audio, id);
}

void TracksViewController::rowSwitched(RowIndex index, bool on) {
    const Section section = sections()[index.section];
    if (section == Section::others && index.row == 0) {
        state_.areSubtitlesLocked = on;
        emit subtitlesLocked(on);
        return;
    }
    const NudgePanel panel = section == Section::speed        ? NudgePanel::speed
                             : section == Section::audioDelay ? NudgePanel::audioDelay
                                                              : NudgePanel::subtitleDelay;
    shownPanels_[int(panel)] = on;
    emit panelSwitched(panel, on);
}
