#pragma once

#include <QPointer>

#include "app/convert/conversion.h"
#include "app/convert/preview.h"
#include "app/shell/folder_door.h"

class ActivityOverlay;
class ViewController;

// Converts a film of a list for the system player, and plays what comes of it. It belongs to the list.
class LibraryConverter : public QObject {
    Q_OBJECT
  public:
    explicit LibraryConverter(ViewController* list, const FolderPass& pass = {});
    ~LibraryConverter() override;

    static ConversionKind chooseMethod(qint64 fileSize, qint64 freeSpace, bool wantsHybrid);

    void offer(const QString& film);

  private:
    void askToConvert();
    void makeFirstSlice(bool asMp4);
    void convertToFile(bool asMp4);
    void run(std::unique_ptr<Conversion> conversion);
    void conversionEnded(ConversionOutcome outcome);
    void playConverted(const Slice& result, const std::shared_ptr<const Preview>& preview);
    QString stem() const;  // the film's path without its ending

    ViewController* const list_;
    const FolderPass pass_;
    int turn_ = 0;  // what the disk tells of an earlier tap comes too late
    QString currentSourcePath_;
    uint64_t sourceSize_ = 0;
    ConversionKind conversionKind_ = ConversionKind::none;
    int64_t sliceLength_ = 0;
    std::unique_ptr<Conversion> conversion_;
    QPointer<ActivityOverlay> convertAlertView_;
};
