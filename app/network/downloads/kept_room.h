#pragma once

#include <sys/types.h>

#include <QString>

// What a running download still needs of its disk. Those that begin later leave it that: else all would stop half-way
// on a disk that has room for some. Any thread.
class KeptRoom {
  public:
    KeptRoom() = default;
    ~KeptRoom() { giveBack(); }
    KeptRoom(const KeptRoom&) = delete;
    KeptRoom& operator=(const KeptRoom&) = delete;

    // Whether so many more bytes fit into this folder. If they do, the room is kept for them.
    bool keep(const QString& folder, qint64 bytes);
    void needOnly(qint64 bytes);  // the others have been written
    void giveBack();

  private:
    dev_t disk_ = 0;
    qint64 bytes_ = 0;
};
