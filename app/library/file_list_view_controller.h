// A list of files with search, sorting and a mode for choosing several: the base of every list that is made of files,
// whatever they come from.
#pragma once

#include <QSet>
#include <QTimer>
#include <memory>

#include "app/library/file_cell.h"
#include "app/library/file_entry.h"
#include "app/library/playlists/playlists.h"
#include "app/shell/folder_door.h"
#include "app/shell/pane_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/ui/tables/table_view.h"

class ActivityIndicator;
class SearchBar;
class SegmentedControl;

class FileListViewController : public PaneViewController, protected TableSource {
    Q_OBJECT
  public:
    explicit FileListViewController(QObject* parent = nullptr);
    ~FileListViewController() override;

    const QList<FileEntry>& shownFiles() const { return shownFiles_; }  // as shown
    TableView* table() const { return table_; }
    bool isReading() const { return reading_ != nullptr; }
    bool isSearching() const { return !searchText_.isEmpty(); }

    // Reads the rows anew, or searches anew. What is chosen stays chosen as long as it is there.
    void readRows();
    // The choice holds for this list, and for all that are opened from now on.
    void setSortOrder(SortColumn column, bool ascending);

    void setEditing(bool editing) override;
    QList<FileEntry> selectedFiles() const;  // in edit mode, as shown
    void toggleAllSelected();                // or none, if all are

  protected:
    // Reads the rows, or those that match a text. It runs on another thread: it takes along what it needs, and gives up
    // when `cancelled` answers true. What a long search tells to `found` is shown meanwhile.
    using Rows = std::function<QList<FileEntry>(const std::function<bool()>& cancelled,
                                                const std::function<void(const FileEntry&)>& found)>;
    virtual Rows rowsFor(const QString& search) = 0;
    virtual void foundNothing() {}  // there are no rows, though nobody searches

    virtual void openFile(const FileEntry& file) = 0;
    virtual void openFolder(const FileEntry& folder) {}
    // What a row says, and its buttons. The base shows name, size, date and how far a film has been seen.
    virtual void fillCell(FileCell& cell, const FileEntry& entry);
    virtual bool keepsPlaces() const { return true; }  // whether its files go on where they were left
    virtual void addToPlaylist();                      // the chosen rows
    // What adding a row to a playlist adds.
    virtual QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) = 0;
    // What can be done with the chosen rows, besides adding them to a playlist. Called once; the list owns the buttons.
    virtual QList<Button*> makeEditButtons() { return {}; }

    // For a list that has its rows in memory and in an order of its own: rowsFor() is run at once, and the order that
    // all lists share is ignored. A tapped column sorts them with sortRows().
    void keepOwnOrder();
    virtual void sortRows(QList<FileEntry>& rows, SortColumn column, bool ascending) const {
        sortFiles(rows, column, ascending);
    }
    void setWaiting(bool waiting);  // for rows that such a list is still reading

    // Plays one of these, or the first one, with what plays with its folder as its playlist.
    static void play(const QList<FileEntry>& files, const QString& first = {}, const FolderPass& pass = {});
    void showPictures(const FileEntry& first, const FolderPass& pass = {}) const;  // all that are shown here
    std::function<void(QList<FileEntry>& files)> orderShown() const {              // for any thread
        return [way = sortWay_](QList<FileEntry>& files) { sortFiles(files, way.column, way.ascending); };
    }
    // What stands in place of rows when there are none.
    void setEmptyText(const QString& title, const QString& detail);
    // For lists that are filled bit by bit: the screen never waits for rows, and shows that more are coming.
    void setWaitsForRows(bool waits) { waitsForRows_ = waits; }
    void setRowsAreComing(bool coming);
    // The rows are the same, but are called otherwise. What is chosen stays chosen.
    void renameRows(const std::function<QString(const FileEntry& entry)>& nameOf);
    void followSelected(const QString& path, const QString& now);  // a file that is called otherwise
    // Takes rows away that are gone.
    void removeRows(const QStringList& paths);
    static Button* makeEditButton(const char* icon, const QString& title, const QString& accessibleName);
    // These two can be tapped while rows are chosen. `remove` gets them once the user has said yes to the question.
    Button* makeCutButton();
    Button* makeDeleteButton(const QString& question, std::function<void(const QList<FileEntry>& files)> remove);

    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

    int rowCount(int section) override { return int(shownFiles_.size()); }
    int rowHeight(RowIndex row) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString rowKey(RowIndex row) override { return shownFiles_[row.row].path; }
    void rowTapped(RowIndex row) override;

  private:
    struct SortWay {
        SortColumn column = SortColumn::Name;
        bool ascending = true;
        bool operator==(const SortWay&) const = default;
    };
    struct Reading;

    static bool isPlaying(const FileEntry& entry);
    int buttonColumns() const;
    void takeLastOrder();
    void sortColumnTapped(int column);
    void takeOwnRows();
    void arrived(const std::shared_ptr<Reading>& reading);
    void lookAgain();
    void showFound(const std::shared_ptr<Reading>& reading);
    void placeIndicator();
    void show();
    void showEmptyText();
    void updateSegments();
    void updateSelection();
    void cutSelected();

    QList<FileEntry> shownFiles_;
    QSet<QString> selected_;          // paths
    QString searchText_, shownText_;  // now, and when the rows were read
    int searchesLeft_ = 0;            // for this text: some disks take their time for each answer
    QString emptyTitle_, emptyDetail_;
    QTimer searchDelay_;
    std::shared_ptr<Reading> reading_;  // the newest, until it is over
    LatestQuestion rowsQuestion_, placesQuestion_;
    bool waitsForRows_ = true, rowsAreComing_ = false;

    SortWay sortWay_;
    bool hasOwnOrder_ = false;
    bool isSorted_ = true;  // by a column
    bool isWaiting_ = false;
    bool ascending_[sortColumnCount] = {};  // remembered for each column

    int width_ = 0;  // of the rows
    SearchBar* mySearchBar_ = nullptr;
    SegmentedControl* segControl_ = nullptr;
    TableView* table_ = nullptr;
    ActivityIndicator* busy_ = nullptr;
    View* toolbar_ = nullptr;
    QPointer<Button> addToPlaylistButton_;  // in the bar, while it is of use
    Button* selectedAllButton_ = nullptr;
    Button* cutFilesButton_ = nullptr;
    Button* deleteFilesButton_ = nullptr;
};

// How far a file has been seen, as "01:02:05 / 02:02:02".
QString resumeText(qint64 position, qint64 end);
Icon iconOf(const QString& fileName);  // films that the system player takes have one of their own
