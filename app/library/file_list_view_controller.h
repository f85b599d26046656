// A list of files with search and sorting: the base of every list that is made of files, whatever they come from.
#pragma once

#include <QTimer>
#include <atomic>
#include <memory>
#include <optional>

#include "app/library/file_entry.h"
#include "app/shell/right_view_controller.h"
#include "platform/ui/table_view.h"

class SearchBar;
class SegmentedControl;

class FileListViewController : public RightViewController, protected TableSource {
    Q_OBJECT
  public:
    explicit FileListViewController(QObject* parent = nullptr);
    ~FileListViewController() override;

    const QList<FileEntry>& fileArray() const { return fileArray_; }  // as shown
    TableView* fileListTableView() const { return table_; }
    bool isSearching() const { return !searchText_.isEmpty(); }

    // Reads the rows anew, or searches anew.
    void readDir();
    // The choice holds for all lists.
    void changeSortWay(SortColumn column, bool ascending);

  protected:
    // Where the rows come from.
    virtual QList<FileEntry> readRows() = 0;
    // Runs on another thread: take along what it needs. `cancelled` turns true when the result is no longer wanted.
    using Search = std::function<QList<FileEntry>(const std::function<bool()>& cancelled)>;
    virtual Search searchFor(const QString& text) = 0;

    virtual void openFile(const FileEntry& file) = 0;
    virtual void openFolder(const FileEntry& folder) {}
    virtual void playFolder(const FileEntry& folder) {}

    // Plays a file, with all others of the list that can be played as its playlist.
    void play(const FileEntry& file);
    // The row that a button of the list was tapped in.
    std::optional<FileEntry> entryOf(const QWidget* button) const;

    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

    int rowCount(int section) override { return int(fileArray_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

  private:
    void clickSegControl(int column);
    void search(const QString& text);
    void show(QList<FileEntry> files);
    void updateSegments();

    QList<FileEntry> fileArray_;
    QString searchText_;
    std::shared_ptr<std::atomic<bool>> searchCancelled_;
    QTimer searchDelay_;

    SortColumn column_ = SortColumn::Name;
    bool ascending_ = true;
    bool remembered_[sortColumnCount] = {true, false, false, true};  // ascending? for the columns not in use

    View* header_ = nullptr;
    SearchBar* mySearchBar_ = nullptr;
    SegmentedControl* segControl_ = nullptr;
    TableView* table_ = nullptr;
};

// How far a file has been seen, as "01:02:05 / 02:02:02".
QString resumeText(qint64 position, qint64 end);
Icon iconOf(const FileEntry& entry);
