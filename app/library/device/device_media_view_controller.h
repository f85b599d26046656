#pragma once

#include <QHash>

#include "app/data/device_songs.h"
#include "app/library/device/device_list_view_controller.h"

// The device's films, its artists or albums, or the songs of one of those.
class DeviceMediaViewController : public DeviceListViewController {
    Q_OBJECT
  public:
    enum class Kind { movies, artists, albums };
    // Without a group, artists and albums list their groups.
    explicit DeviceMediaViewController(Kind kind, const QString& group = {});

  protected:
    void viewDidLoad() override;
    void readLibrary() override;
    void openFile(const FileEntry& file) override;
    void fillCell(FileCell& cell, const FileEntry& entry) override;
    // A group has the address of its first song, which becomes another one while the library is read.
    QString rowKey(RowIndex row) override {
        return isGroupList() ? shownFiles()[row.row].name : DeviceListViewController::rowKey(row);
    }
    QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) override;
    QList<Button*> makeEditButtons() override;
    void sortRows(QList<FileEntry>& rows, SortColumn column, bool ascending) const override;

  private:
    bool isGroupList() const { return kind_ != Kind::movies && group_.isEmpty(); }
    const QString& groupOf(const DeviceSongEntry& song) const;
    void makeRows(const QList<DeviceSongEntry>& songs);
    QList<DeviceSongEntry> itemsIn(const QList<DeviceSongEntry>& songs) const;
    QList<DeviceSongEntry> firstOfEachGroup(const QList<DeviceSongEntry>& songs) const;

    const Kind kind_;
    const QString group_;
    QList<DeviceSongEntry> snapshot_;   // that the rows were made from
    QList<DeviceSongEntry> songs_;      // one for each row, in the list's own order
    QHash<QString, qsizetype> places_;  // in songs_, by address
};
