#pragma once

#include <QPointer>

#include "app/convert/conversion.h"

class ActivityOverlay;
class ViewController;

// Converts a film of a list for the system player, and plays what comes of it. It belongs to the list.
class LibraryConverter : public QObject {
    Q_OBJECT
  public:
    explicit LibraryConverter(ViewController* list);
    ~LibraryConverter() override;

    static ConvertMethod chooseMethod(qint64 fileSize, qint64 freeSpace, bool wantsHybrid);

    void offer(const QString& film);

  private:
    void show_alert_convert();
    void doConvertProgress(bool asMp4);
    void doConvert(bool asMp4);
    bool checkConvertFileExist() const;
    void run(std::unique_ptr<Conversion> conversion);
    void convertFinish(ConvertErrno outcome);
    void customPlayMovie(const Slice& result);
    QString stem() const;  // the film's path without its ending

    ViewController* const list_;
    QString currentSourcePath_;
    ConvertMethod useConvertMethod_ = ConvertMethod::none;
    int64_t convert_duration_time_ = 0;
    std::unique_ptr<Conversion> conversion_;
    QPointer<ActivityOverlay> convertAlertView_;
};
