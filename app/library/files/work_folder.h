#pragma once

#include <QByteArray>
#include <QString>

// A hidden folder in which things are made ready before they appear in `folder`, so that nobody ever sees half of them.
// It goes with this object. If we are ended before that, it is left over until it is looked for. Any thread.
class WorkFolder {
  public:
    explicit WorkFolder(const QString& folder);
    ~WorkFolder();
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    bool isReady() const { return handle_ >= 0; }  // if not, errno says why
    // By its handle: an ordinary path, even where `folder` has a name that isn't UTF-8. It ends with this object.
    QString path() const;

    // Those in use stay.
    static void removeLeftovers(const QString& folder);

  private:
    const QByteArray place_;
    int handle_ = -1;  // holds its lock
};
