#include "app/library/file_list_view_controller.h"

#include <QDateTime>
#include <QLocale>
#include <atomic>
#include <chrono>
#include <future>
#include <mutex>

#include "app/data/file_kinds.h"
#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/data/ui_state.h"
#include "app/library/files/clipboard.h"
#include "app/library/photos/photo_view_controller.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/shared_state.h"
#include "app/shell/store_notices.h"
#include "app/shell/window_shape.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/single_tap_button.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"

namespace {

constexpr const char* columnTitles[sortColumnCount] = {"Name", "Date", "Size", "Kind"};
constexpr const char* columnHints[sortColumnCount] = {"Sort By Name", "Sort By Date", "Sort By Size", "Sort By Kind"};
// A folder that is read in this time is there at once; for a slower one the screen doesn't wait.
constexpr std::chrono::milliseconds patience(15);
constexpr std::chrono::milliseconds unnoticed(150);  // so long it needs no sign that says what one waits for

constexpr int roomForDetails = 500;  // size, date and progress
constexpr int roomForButtons = 400;  // more than one, beside the name

// Search and sort order above the rows; they scroll away with them. Side by side in a low window.
class ListHeader : public View {
  public:
    ListHeader(SearchBar* search, SegmentedControl* sort) : search_(search), sort_(sort) {
        search->setParent(this);
        sort->setParent(this);
    }
    QSize sizeHint() const override {
        const int search = search_->sizeHint().height();
        return {0, isOneRow() ? gap + search : 3 * gap + search + sort_->sizeHint().height()};
    }

  protected:
    void layoutChildren() override {
        const int width = this->width() - 2 * measure::margin;
        if (isOneRow()) {
            const int half = (width - gap) / 2, sortHeight = sort_->sizeHint().height();
            search_->setGeometry(measure::margin, gap / 2, half, search_->sizeHint().height());
            return sort_->setGeometry(measure::margin + half + gap, (height() - sortHeight) / 2, half, sortHeight);
        }
        search_->setGeometry(measure::margin, gap, width, search_->sizeHint().height());
        sort_->setGeometry(measure::margin, search_->geometry().bottom() + 1 + gap, width, sort_->sizeHint().height());
    }

  private:
    bool isOneRow() const { return isInLowWindow(this) && window()->width() >= measure::narrow; }

    static constexpr int gap = 12;
    SearchBar* search_;
    SegmentedControl* sort_;
};

// What can be done with the chosen rows. The last button stands at the right.
class EditToolbar : public View {
  public:
    EditToolbar(const QList<Button*>& buttons, QWidget* parent) : View(parent), buttons_(buttons) {
        setBackground(ColorRole::Raised);
        for (Button* button : buttons) button->setParent(this);
    }
    static constexpr int height = 60;

  protected:
    void layoutChildren() override {
        // Each gets what its title needs, and a share of what is left or lacks.
        constexpr int edge = 8, mostAir = 32;
        int spare = width() - 2 * edge, left = edge;
        for (const Button* button : buttons_) spare -= button->sizeHint().width();
        const int share = std::min(spare / int(buttons_.size()), mostAir);
        for (Button* button : buttons_) {
            const int slot = button->sizeHint().width() + share;
            button->setGeometry(button == buttons_.last() ? width() - edge - slot : left, 0, slot, height);
            left += slot;
        }
    }

  private:
    QList<Button*> buttons_;
};

// In English the month has its name, since nobody can be sure which day "3/4/26" is.
QString dateText(qint64 seconds) {
    const QDate date = QDateTime::fromSecsSinceEpoch(seconds).date();
    const QLocale locale;
    return locale.language() == QLocale::English ? locale.toString(date, u"d MMM yyyy")
                                                 : locale.toString(date, QLocale::ShortFormat);
}

QString clockText(qint64 seconds) {
    return QString::asprintf("%02lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

// Which files they are, in a few words. How large folders are isn't known.
QString summaryOf(const QList<FileEntry>& files) {
    const QString first = files.first().name, others = QString::number(files.size() - 1);
    const QString names = files.size() == 1   ? localized("“%1”").arg(first)
                          : files.size() == 2 ? localized("“%1” and “%2”").arg(first, files.last().name)
                                              : localized("“%1” and %2 others").arg(first, others);
    quint64 size = 0;
    for (const FileEntry& file : files) size += file.size;
    const bool isKnown = size > 0 && std::ranges::none_of(files, &FileEntry::isFolder);
    return isKnown ? names + ", " + LibraryFiles::fileSizeText(size) : names;
}

}  // namespace

QString resumeText(qint64 position, qint64 end) {
    return clockText(position) + " / " + (end > 0 ? clockText(end) : QStringLiteral("--:--:--"));
}

Icon iconOf(const QString& fileName) {
    if (FileKinds::isFilmName(fileName)) return FileKinds::isFilmForSystemPlayer(fileName) ? "video-hardware" : "video";
    if (FileKinds::isMusicName(fileName)) return "music";
    if (FileKinds::isSubtitleName(fileName)) return "subtitles";
    if (FileKinds::isPictureName(fileName)) return "picture";
    if (FileKinds::isArchiveName(fileName)) return "archive";
    return "file";
}

struct FileListViewController::Reading {
    SortWay sortWay;
    QList<FileEntry> files;
    std::atomic<bool> cancelled = false;
    bool isOutdated = false;  // a disk that it may have found silent has answered meanwhile
    std::mutex mutex;
    QList<FileEntry> found;  // until now
    std::promise<void> done;
};

FileListViewController::FileListViewController(QObject* parent) : PaneViewController(parent) {
    searchDelay_.setSingleShot(true);
    searchDelay_.setInterval(80);  // between two letters of somebody who types
    connect(&searchDelay_, &QTimer::timeout, this, [this] { readRows(); });
}

FileListViewController::~FileListViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    if (reading_) reading_->cancelled = true;
}

void FileListViewController::viewDidLoad() {
    mySearchBar_ = new SearchBar;
    mySearchBar_->setPlaceholder(localized("Search"));
    connect(mySearchBar_, &SearchBar::edited, this, [this](const QString& text) {
        searchText_ = text.trimmed();
        searchesLeft_ = 5;
        searchDelay_.start();
    });
    connect(mySearchBar_, &SearchBar::searched, this, [this] { mySearchBar_->endEditing(); });
    connect(mySearchBar_, &SearchBar::cancelled, this, [this] {
        searchText_.clear();
        readRows();
    });

    segControl_ = new SegmentedControl(QStringList(sortColumnCount, QString()));
    connect(segControl_, &SegmentedControl::tapped, this, &FileListViewController::sortColumnTapped);

    table_ = new TableView(TableStyle::Plain, view());
    table_->setHeaderView(new ListHeader(mySearchBar_, segControl_));
    table_->setSource(this);
    busy_ = new ActivityIndicator(ActivityIndicator::Size::Large, view());
    busy_->hide();
    setRightItems({editButton()});
    auto& notices = NotificationCenter::defaultCenter();
    for (const char* notice : {"CurrentPlayChanged", "PlayClosed", "ResumeRecordsCleared"})
        notices.addObserver(this, notice, [this](const Notification&) { table_->refresh(); });
    notices.addObserver(this, FolderLocks::changed, [this](const Notification&) { readRows(); });
    notices.addObserver(this, Disks::hasAnswered,
                        [this](const Notification&) { reading_ ? void(reading_->isOutdated = true) : lookAgain(); });
    if (!hasOwnOrder_) takeLastOrder();
    readRows();
    updateSegments();  // a disk may take long to tell the rows
}

void FileListViewController::viewWillAppear() {
    table_->refresh();  // films have been seen meanwhile
}

void FileListViewController::viewDidLayout() {
    QRect area = view()->rect();
    if (toolbar_ && isEditing()) {
        toolbar_->setGeometry(0, area.height() - EditToolbar::height, area.width(), EditToolbar::height);
        area.setBottom(toolbar_->y() - 1);
    }
    table_->setGeometry(area);
    if (area.width() != width_) {
        width_ = area.width();
        table_->refresh();  // rows say what there is room for
    }
    placeIndicator();
}

// Below the rows, if there are some.
void FileListViewController::placeIndicator() {
    constexpr int side = 40, edge = 16;
    const QRect area = table_->geometry();
    const int y = shownFiles_.isEmpty() ? area.center().y() - side / 2 : area.bottom() - side - edge;
    busy_->setGeometry(area.center().x() - side / 2, y, side, side);
}

// Rows

void FileListViewController::readRows() {
    searchDelay_.stop();
    if (hasOwnOrder_) return takeOwnRows();
    if (reading_) reading_->cancelled = true;
    for (int i = 0; i < sortColumnCount; i++)
        ascending_[i] = SortColumn(i) == SortColumn::Name || SortColumn(i) == SortColumn::Kind;
    ascending_[int(sortWay_.column)] = sortWay_.ascending;

    const auto reading = std::make_shared<Reading>();
    const std::future<void> done = reading->done.get_future();
    reading_ = reading;
    reading->sortWay = sortWay_;
    const auto read = [reading, rows = rowsFor(searchText_)] {
        const auto found = [&](const FileEntry& entry) {
            const std::lock_guard lock(reading->mutex);
            reading->found.append(entry);
        };
        reading->files = rows([&] { return reading->cancelled.load(); }, found);
        if (!reading->cancelled) sortFiles(reading->files, reading->sortWay.column, reading->sortWay.ascending);
        reading->done.set_value();
        return reading;
    };
    const bool isAlone = !rowsQuestion_.isUnderWay();
    rowsQuestion_.ask(this, read, [this](const std::shared_ptr<Reading>& reading) { arrived(reading); });
    placesQuestion_.ask(this, ResumeRecords::read, [this](bool haveChanged) {
        if (haveChanged) table_->refresh();
    });
    if (!waitsForRows_) return;
    if (isAlone && !isSearching() && done.wait_for(patience) == std::future_status::ready) return arrived(reading);
    QTimer::singleShot(unnoticed, this, [this, reading, isAnother = searchText_ != shownText_] {
        if (reading != reading_) return;
        if (isAnother) return showFound(reading);
        if (shownFiles_.isEmpty()) busy_->start();
    });
}

// Where a disk was silent, what lies there may be known by now. A search finds more than the link to it.
void FileListViewController::lookAgain() {
    const bool mayFindMore =
        isSearching() ? searchesLeft_-- > 0 : !std::ranges::all_of(shownFiles_, &FileEntry::isKnown);
    if (mayFindMore && !isEditing()) readRows();
}

void FileListViewController::keepOwnOrder() {
    hasOwnOrder_ = true;
    isSorted_ = false;
    sortWay_.ascending = false;  // so the first tap on the names sorts them upwards
}

void FileListViewController::takeOwnRows() {
    shownFiles_ = rowsFor(searchText_)([] { return false; }, {});
    if (isSorted_) sortRows(shownFiles_, sortWay_.column, sortWay_.ascending);
    show();
}

void FileListViewController::setWaiting(bool waiting) {
    if (std::exchange(isWaiting_, waiting) == waiting) return;
    waiting ? busy_->start() : busy_->stop();
    placeIndicator();
    showEmptyText();
}

void FileListViewController::arrived(const std::shared_ptr<Reading>& reading) {
    if (reading != reading_) return;
    reading_.reset();
    shownText_ = searchText_;
    if (reading->isOutdated) QTimer::singleShot(0, this, &FileListViewController::lookAgain);
    if (reading->sortWay != sortWay_) sortFiles(reading->files, sortWay_.column, sortWay_.ascending);
    const QList<FileEntry> before = std::exchange(shownFiles_, std::move(reading->files));
    if (!rowsAreComing_ || !shownFiles_.isEmpty()) busy_->stop();
    if (shownFiles_.isEmpty() && !isSearching()) foundNothing();
    const auto isSameRow = [](const FileEntry& a, const FileEntry& b) {
        return a.path == b.path && a.isFolder == b.isFolder;
    };
    if (shownFiles_.isEmpty() || !std::ranges::equal(shownFiles_, before, isSameRow)) return show();
    // Our stores lie in such folders too, and films may still be growing. A row that somebody is just swiping or
    // pressing stays as it is.
    updateSegments();
    updateSelection();
    table_->refresh();
}

// The rows of before would pass for what the search has found.
void FileListViewController::showFound(const std::shared_ptr<Reading>& reading) {
    if (reading != reading_) return;
    constexpr int often = 500;
    std::unique_lock lock(reading->mutex);
    QList<FileEntry> found = reading->found;
    lock.unlock();
    if (shownText_ != searchText_ || found.size() > shownFiles_.size()) {
        orderShown()(found);
        shownFiles_ = found;
        shownText_ = searchText_;
        show();
    }
    busy_->start();
    QTimer::singleShot(often + int(shownFiles_.size() / 10), this, [this, reading] { showFound(reading); });
}

void FileListViewController::setRowsAreComing(bool coming) {
    rowsAreComing_ = coming;
    if (coming && shownFiles_.isEmpty()) busy_->start();
}

void FileListViewController::setEmptyText(const QString& title, const QString& detail) {
    emptyTitle_ = title;
    emptyDetail_ = detail;
    if (table_ && !reading_) showEmptyText();
}

void FileListViewController::showEmptyText() {
    if (isWaiting_ || reading_) return table_->setEmptyText({});
    const bool searching = isSearching();
    table_->setEmptyText(searching ? localized("Nothing found") : emptyTitle_, searching ? QString() : emptyDetail_);
}

void FileListViewController::show() {
    placeIndicator();
    showEmptyText();
    updateSegments();
    updateSelection();
    table_->reload();
}

void FileListViewController::renameRows(const std::function<QString(const FileEntry&)>& nameOf) {
    for (FileEntry& entry : shownFiles_) entry.name = nameOf(entry);
    sortRows(shownFiles_, sortWay_.column, sortWay_.ascending);
    show();
}

void FileListViewController::removeRows(const QStringList& paths) {
    const QSet<QString> gone(paths.begin(), paths.end());
    QList<RowIndex> rows;
    QList<FileEntry> left;
    for (int row = 0; row < shownFiles_.size(); row++) {
        if (gone.contains(shownFiles_[row].path)) {
            rows.append({0, row});
        } else {
            left.append(shownFiles_[row]);
        }
    }
    shownFiles_ = left;
    selected_.clear();
    updateSelection();
    constexpr int canBeSeen = 50;
    if (rows.size() > canBeSeen) return table_->reload();
    table_->deleteRows(rows);
}

bool FileListViewController::isPlaying(const FileEntry& entry) {
    const SharedState* application = SharedState::shared();  // benchmarks have none
    const PlaybackViewController* player = application ? application->playbackScreen() : nullptr;
    return player && player->url() == entry.path;
}

int FileListViewController::buttonColumns() const {
    return table_->width() < roomForButtons ? 1 : 2;
}

// Names that begin and end alike must be seen whole to be told apart.
int FileListViewController::rowHeight(RowIndex row) {
    const FileEntry& entry = shownFiles_[row.row];
    const bool hasAccessory = isEditing() || entry.isFolder || isPlaying(entry);
    const int buttons = isEditing() ? 1 : buttonColumns();
    return FileCell::heightFor(entry.name, table_->width(), buttons, hasAccessory);
}

TableCell* FileListViewController::cellForRow(TableView& table, RowIndex row) {
    const FileEntry& entry = shownFiles_[row.row];
    auto* cell = table.cell<FileCell>();
    cell->setColumns(buttonColumns());
    fillCell(*cell, entry);
    cell->setNeighbours(shownFiles_.value(row.row - 1).name, shownFiles_.value(row.row + 1).name);
    cell->setPlaying(!isEditing() && isPlaying(entry));
    if (isEditing()) cell->setAccessory(Accessory::Mark);
    cell->setChecked(selected_.contains(entry.path));
    return cell;
}

void FileListViewController::fillCell(FileCell& cell, const FileEntry& entry) {
    cell.setText(entry.name);
    if (entry.isFolder) {
        cell.setIcon("folder");
        cell.setDetail(dateText(entry.date));
        cell.setAccessory(Accessory::Disclosure);
        return cell.clearProgress();
    }
    cell.setIcon(iconOf(entry.name));
    cell.setAccessory(Accessory::None);
    const std::optional<ResumeRecord> resume = keepsPlaces() ? ResumeRecords::known(entry.path) : std::nullopt;
    const QString size = entry.isKnown ? LibraryFiles::fileSizeText(entry.size) + "   " : QString();
    cell.setDetail(resume && width_ < roomForDetails ? size.trimmed() : size + dateText(entry.date));
    if (!resume) return cell.clearProgress();
    cell.setProgress(resume->end > 0 ? double(resume->position) / double(resume->end) : 0,
                     resumeText(resume->position, resume->end));
}

void FileListViewController::rowTapped(RowIndex row) {
    const FileEntry entry = shownFiles_[row.row];
    table_->deselect();
    if (isEditing()) {
        if (!selected_.remove(entry.path)) selected_.insert(entry.path);
        table_->refresh();
        return updateSelection();
    }
    mySearchBar_->endEditing();
    if (entry.isFolder) {
        openFolder(entry);
    } else {
        openFile(entry);
    }
}

void FileListViewController::play(const QList<FileEntry>& files, const QString& first, const FolderPass& pass) {
    PlayRequest request;
    for (const FileEntry& entry : files) {
        const bool isFirst = entry.path == first;
        if (entry.isFolder || !(isFirst || FileKinds::playsWithItsFolder(entry.path))) continue;
        if (isFirst) request.index = int(request.playlist.size());
        request.playlist.append(entry.path);
    }
    if (request.playlist.isEmpty()) return showNotice(localized("There is nothing to play here"), "video");
    PlaybackViewController::play(request, pass);
}

void FileListViewController::showPictures(const FileEntry& first, const FolderPass& pass) const {
    QStringList paths;
    for (const FileEntry& entry : shownFiles()) {
        if (!entry.isFolder && FileKinds::isPictureName(entry.name)) paths.append(entry.path);
    }
    PhotoViewController::present(paths, int(paths.indexOf(first.path)), pass);
}

// Order

void FileListViewController::takeLastOrder() {
    PropertyList& state = uiState();
    if (!state.contains("SortWayKey") || !state.contains("AscFlagKey"))
        state.setValues({{"SortWayKey", state.value("SortWayKey", 0)}, {"AscFlagKey", state.value("AscFlagKey", 1)}});
    sortWay_.column = SortColumn(std::clamp(state.value("SortWayKey").toInt(), 0, sortColumnCount - 1));
    sortWay_.ascending = state.value("AscFlagKey", 1).toInt() != 0;
}

void FileListViewController::setSortOrder(SortColumn column, bool ascending) {
    sortWay_ = {column, ascending};
    uiState().setValues({{"SortWayKey", int(column)}, {"AscFlagKey", int(ascending)}});
    isSorted_ = true;
    sortRows(shownFiles_, column, ascending);
    show();
    table_->setOffset({0, 0});
}

void FileListViewController::sortColumnTapped(int index) {
    const auto column = SortColumn(index);
    if (column == sortWay_.column) ascending_[index] = !ascending_[index];
    setSortOrder(column, ascending_[index]);
}

void FileListViewController::updateSegments() {
    const int sorted = isSorted_ ? int(sortWay_.column) : -1;
    for (int i = 0; i < sortColumnCount; i++) {
        const QString title = localized(columnTitles[i]);
        segControl_->setTitle(i, i != sorted ? title : title + (sortWay_.ascending ? " ▲" : " ▼"));
        segControl_->setAccessibleTitle(i, title, localized(columnHints[i]));
    }
    segControl_->setSelected(sorted);
}

// Choosing several

Button* FileListViewController::makeEditButton(const char* icon, const QString& title, const QString& accessibleName) {
    auto* button = new SingleTapButton(title);
    button->setIcon(icon);
    button->setStacked(true);
    button->setAccessibleName(accessibleName);
    return button;
}

Button* FileListViewController::makeCutButton() {
    cutFilesButton_ = makeEditButton("cut", localized("Cut"), localized("Cut files"));
    connect(cutFilesButton_, &Button::tapped, this, &FileListViewController::cutSelected);
    return cutFilesButton_;
}

Button* FileListViewController::makeDeleteButton(const QString& question,
                                                 std::function<void(const QList<FileEntry>&)> remove) {
    deleteFilesButton_ = makeEditButton("delete", localized("Delete"), localized("Delete files"));
    connect(deleteFilesButton_, &Button::tapped, this, [this, question, remove] {
        const QList<FileEntry> files = selectedFiles();
        if (files.isEmpty()) return;
        auto* alert = new Alert(question, summaryOf(files), {localized("Cancel"), localized("OK")});
        alert->setDangerButton(1);
        connect(alert, &Alert::answered, this, [files, remove](int button) {
            if (button == 1) remove(files);
        });
        alert->show(view());
    });
    return deleteFilesButton_;
}

void FileListViewController::setEditing(bool editing) {
    if (editing == isEditing()) return;
    PaneViewController::setEditing(editing);
    view();
    if (!toolbar_) {
        selectedAllButton_ = makeEditButton("select-all", localized("Select All"), localized("Selected all files"));
        connect(selectedAllButton_, &Button::tapped, this, &FileListViewController::toggleAllSelected);
        toolbar_ = new EditToolbar(makeEditButtons() + QList<Button*>{selectedAllButton_}, view());
    }
    if (editing) {
        addToPlaylistButton_ = new Button("add-to-playlist", localized("Add to Playlist"), ButtonStyle::Bar);
        connect(addToPlaylistButton_, &Button::tapped, this, &FileListViewController::addToPlaylist);
        setLeftItems({addToPlaylistButton_});
        animation::fadeIn(toolbar_);
    } else {
        setLeftItems({});
        toolbar_->hide();
    }
    mySearchBar_->endEditing();
    mySearchBar_->setEnabled(!editing);
    mySearchBar_->setOpacity(editing ? 0.5 : 1);
    segControl_->setEnabled(!editing);
    selected_.clear();
    updateSelection();
    viewDidLayout();
    table_->reload();
}

QList<FileEntry> FileListViewController::selectedFiles() const {
    QList<FileEntry> files;
    for (const FileEntry& entry : shownFiles_) {
        if (selected_.contains(entry.path)) files.append(entry);
    }
    return files;
}

void FileListViewController::followSelected(const QString& path, const QString& now) {
    if (selected_.remove(path)) selected_.insert(now);
}

void FileListViewController::toggleAllSelected() {
    const bool all = selected_.size() == shownFiles_.size();
    selected_.clear();
    for (const FileEntry& entry : shownFiles_) {
        if (!all) selected_.insert(entry.path);
    }
    updateSelection();
    table_->refresh();
}

// What has gone is no longer chosen.
void FileListViewController::updateSelection() {
    if (!toolbar_) return;
    const QStringList left = pathsOf(selectedFiles());
    selected_ = {left.begin(), left.end()};
    for (Button* button : {addToPlaylistButton_.data(), cutFilesButton_, deleteFilesButton_}) {
        if (button) button->setEnabled(!selected_.isEmpty());
    }
    selectedAllButton_->setActive(!shownFiles_.isEmpty() && selected_.size() == shownFiles_.size());
}

void FileListViewController::addToPlaylist() {
    QList<PlaylistItem> items;
    for (const FileEntry& entry : selectedFiles()) items.append(playlistItemsOf(entry));
    if (!items.isEmpty()) ChoosePlaylistViewController::present(items);
}

void FileListViewController::cutSelected() {
    if (!Clipboard::set(pathsOf(selectedFiles())))
        return StoreNotices::tellNotKept(localized("These files couldn't be cut."));
    setEditing(false);
}
