#include "app/library/file_list_view_controller.h"

#include <QDateTime>
#include <QLocale>
#include <QThreadPool>

#include "app/player/file_settings_view_controller.h"
#include "app/player/play_view_controller.h"
#include "app/player/resume_records.h"
#include "app/player/ui_state.h"
#include "app/shell/kavendor_utility.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/ui/text_field.h"

namespace {

constexpr const char* columnTitles[sortColumnCount] = {"Name", "Date", "Size", "Kind"};
constexpr const char* columnHints[sortColumnCount] = {"Sort By Name", "Sort By Date", "Sort By Size", "Sort By Kind"};

// Search and sort order above the rows; they scroll away with them.
class ListHeader : public View {
  public:
    ListHeader(SearchBar* search, SegmentedControl* sort) : search_(search), sort_(sort) {
        search->setParent(this);
        sort->setParent(this);
    }
    QSize sizeHint() const override { return {0, 3 * gap + search_->sizeHint().height() + sort_->sizeHint().height()}; }

  protected:
    void layoutChildren() override {
        const int width = this->width() - 2 * measure::margin;
        search_->setGeometry(measure::margin, gap, width, search_->sizeHint().height());
        sort_->setGeometry(measure::margin, search_->geometry().bottom() + 1 + gap, width, sort_->sizeHint().height());
    }

  private:
    static constexpr int gap = 12;
    SearchBar* search_;
    SegmentedControl* sort_;
};

QString dateText(qint64 seconds) {
    return QLocale().toString(QDateTime::fromSecsSinceEpoch(seconds).date(), QLocale::ShortFormat);
}

QString clockText(qint64 seconds) {
    return QString::asprintf("%02lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

}  // namespace

QString resumeText(qint64 position, qint64 end) {
    return clockText(position) + " / " + (end > 0 ? clockText(end) : QStringLiteral("--:--:--"));
}

Icon iconOf(const FileEntry& entry) {
    if (entry.isFolder) return "folder";
    if (KavendorUtility::isMoviesType(entry.name)) return "video";
    if (KavendorUtility::isMusicType(entry.name)) return "music";
    if (KavendorUtility::isSubtitleType(entry.name)) return "subtitles";
    if (KavendorUtility::isPictureType(entry.name)) return "picture";
    if (KavendorUtility::isCompressType(entry.name)) return "archive";
    return "file";
}

FileListViewController::FileListViewController(QObject* parent) : RightViewController(parent) {
    searchDelay_.setSingleShot(true);
    searchDelay_.setInterval(80);  // between two letters of somebody who types
    connect(&searchDelay_, &QTimer::timeout, this, [this] { readDir(); });
}

FileListViewController::~FileListViewController() {
    if (searchCancelled_) *searchCancelled_ = true;
    MainThread::release(this);
}

void FileListViewController::viewDidLoad() {
    mySearchBar_ = new SearchBar;
    mySearchBar_->setPlaceholder(localized("Search"));
    connect(mySearchBar_, &SearchBar::edited, this, [this](const QString& text) {
        searchText_ = text.trimmed();
        searchDelay_.start();
    });
    connect(mySearchBar_, &SearchBar::searched, this, [this] { mySearchBar_->endEditing(); });
    connect(mySearchBar_, &SearchBar::cancelled, this, [this] {
        searchText_.clear();
        readDir();
    });

    segControl_ = new SegmentedControl(QStringList(sortColumnCount, QString()));
    connect(segControl_, &SegmentedControl::tapped, this, &FileListViewController::clickSegControl);

    table_ = new TableView(TableStyle::Plain, view());
    header_ = new ListHeader(mySearchBar_, segControl_);
    table_->setHeaderView(header_);
    table_->setSource(this);

    PropertyList& state = uiState();
    column_ = SortColumn(std::clamp(state.value("SortWayKey", 0).toInt(), 0, sortColumnCount - 1));
    ascending_ = state.value("AscFlagKey", 1).toInt() != 0;
    readDir();
}

void FileListViewController::viewWillAppear() {
    table_->reload();  // films have been seen meanwhile
}

void FileListViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void FileListViewController::readDir() {
    if (searchCancelled_) *searchCancelled_ = true;
    searchDelay_.stop();
    if (isSearching()) {
        search(searchText_);
    } else {
        show(readRows());
    }
}

void FileListViewController::search(const QString& text) {
    const auto cancelled = std::make_shared<std::atomic<bool>>(false);
    searchCancelled_ = cancelled;
    QThreadPool::globalInstance()->start([this, cancelled, run = searchFor(text)] {
        const QList<FileEntry> found = run([cancelled] { return cancelled->load(); });
        if (*cancelled) return;
        MainThread::post(this, [this, cancelled, found] {
            if (!*cancelled) show(found);
        });
    });
}

void FileListViewController::show(QList<FileEntry> files) {
    sortFiles(files, column_, ascending_);
    fileArray_ = std::move(files);
    updateSegments();
    if (isSearching()) table_->setEmptyText(localized("Nothing found"));
    table_->reload();
}

void FileListViewController::changeSortWay(SortColumn column, bool ascending) {
    column_ = column;
    ascending_ = ascending;
    uiState().setValues({{"SortWayKey", int(column)}, {"AscFlagKey", int(ascending)}});
    show(fileArray_);
    table_->scrollToRow({0, 0}, false);
}

void FileListViewController::clickSegControl(int index) {
    const auto column = SortColumn(index);
    bool& ascending = remembered_[index];
    if (column == column_) ascending = !ascending_;
    changeSortWay(column, ascending);
}

void FileListViewController::updateSegments() {
    for (int i = 0; i < sortColumnCount; i++) {
        const QString title = localized(columnTitles[i]);
        segControl_->setTitle(i, i != int(column_) ? title : title + (ascending_ ? " ▲" : " ▼"));
        segControl_->setAccessibleTitle(i, title, localized(columnHints[i]));
    }
    segControl_->setSelected(int(column_));
}

TableCell* FileListViewController::cellForRow(TableView& table, RowIndex row) {
    const FileEntry& entry = fileArray_[row.row];
    auto* cell = table.cell(entry.isFolder ? "DirectoryCell" : "EditCell");
    if (cell->property("made").isNull()) {
        cell->setProperty("made", true);
        cell->textLabel()->setElide(Qt::ElideMiddle);
        Button* button = entry.isFolder ? cell->addButton("play", localized("Play"))
                                        : cell->addButton("more", localized("File info"));
        connect(button, &Button::tapped, this, [this, button] {
            const auto tapped = entryOf(button);
            if (!tapped) return;
            if (tapped->isFolder) return playFolder(*tapped);
            VesmiraAppDelegate::sharedAppDelegate()->rootController()->present(
                FileSettingsViewController::sheetFor(tapped->path, tapped->size), Presentation::FormSheet);
        });
    }
    cell->setIcon(iconOf(entry));
    cell->setText(entry.name);
    const QString date = dateText(entry.date);
    cell->setDetail(entry.isFolder ? date : KavendorUtility::displayFileSize(entry.size) + "   " + date);
    cell->setAccessory(entry.isFolder ? Accessory::Disclosure : Accessory::None);
    const auto resume = entry.isFolder ? std::nullopt : ResumeRecords::find(entry.path);
    if (resume) {
        cell->setProgress(resume->end > 0 ? double(resume->position) / double(resume->end) : 0,
                          resumeText(resume->position, resume->end));
    } else {
        cell->clearProgress();
    }
    return cell;
}

std::optional<FileEntry> FileListViewController::entryOf(const QWidget* button) const {
    const auto row = table_->rowOf(button);
    if (!row || row->row >= fileArray_.size()) return {};
    return fileArray_[row->row];
}

void FileListViewController::rowTapped(RowIndex row) {
    const FileEntry entry = fileArray_[row.row];
    table_->deselect();
    mySearchBar_->endEditing();
    if (entry.isFolder) {
        openFolder(entry);
    } else {
        openFile(entry);
    }
}

void FileListViewController::play(const FileEntry& file) {
    PlayRequest request;
    for (const FileEntry& entry : fileArray_) {
        if (entry.isFolder || KavendorUtility::isSubtitleType(entry.name) || KavendorUtility::isPictureType(entry.name))
            continue;
        if (entry.path == file.path) request.index = int(request.playlist.size());
        request.playlist.append(entry.path);
    }
    VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    application->currentPlaylistIndex = application->currentPlaylistDetailIndex = -1;
    PlayViewController::play(request);
}
