#pragma once

#include <QObject>
#include <memory>

#include "app/convert/converter.h"

class KeepAwake;

// One run of the converter in the background. Deleting it cancels the run, and so does quitting. Main thread only.
class Conversion : public QObject {
    Q_OBJECT
  public:
    static constexpr int64_t urgentSliceLength = 10'000'000;  // of a slice that somebody waits for

    static std::unique_ptr<Conversion> wholeFile(const QString& source, const QString& destination);
    static std::unique_ptr<Conversion> preview(const QString& source, uint64_t size, const QString& destination);
    // A short slice that has the picture of this moment. All others go.
    static std::unique_ptr<Conversion> sliceAt(const QString& source, bool asMp4, int64_t start);
    // The one that follows the slice which plays now.
    static std::unique_ptr<Conversion> sliceAfter(const QString& source, const Slice& playing, int64_t length);
    ~Conversion() override;

    const QString& destination() const { return destination_; }
    float percentDone() const { return std::min(run_->percentDone.load(), 100.f); }
    Slice slice() const { return {destination_, run_->times}; }  // when it has finished

  signals:
    void progressed();
    void finished(ConversionOutcome outcome);  // the receiver may delete it

  private:
    Conversion(const QString& source, const QString& destination);
    // `makeRoom` runs first, and clears what is in the way. False when the disk is full.
    void start(const QStringList& options, const std::function<bool()>& makeRoom = {});
    void startSlice(int64_t from, int64_t length, const std::function<bool()>& makeRoom);

    const QString source_, destination_;
    const std::shared_ptr<ConvertRun> run_ = std::make_shared<ConvertRun>();
    std::unique_ptr<KeepAwake> awake_;  // of a whole film, which takes minutes while nothing plays
};

QString textOf(ConversionOutcome failure);  // for the user

// Slices live in a hidden folder of the library. These go without anybody waiting for that.
void deleteSlices();
