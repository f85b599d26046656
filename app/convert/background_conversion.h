#pragma once

#include "app/convert/conversion.h"
#include "app/convert/preview.h"

// The conversion of a whole film while its preview plays. It goes on when the playback screen closes. Main thread only.
class BackgroundConversion : public QObject {
    Q_OBJECT
  public:
    static BackgroundConversion& shared();

    // "Film_Preview.mp4" stands for "Film.mp4"; empty for what is no preview.
    static QString wholeFileOf(const QString& preview);

    // Nothing while one runs.
    void startConversion(const QString& source, const std::shared_ptr<const Preview>& preview);
    void cancelConversion();

    bool isConverting() const { return conversion_ != nullptr; }
    float percentDone() const { return conversion_ ? conversion_->percentDone() : 0; }
    QString destination() const { return preview_ ? wholeFileOf(preview_->path()) : QString(); }

  signals:
    void began();
    void changed();  // it has begun, come further or ended
    void completed(const QString& wholeFile);

  private:
    BackgroundConversion();

    std::unique_ptr<Conversion> conversion_;
    std::shared_ptr<const Preview> preview_;  // of what is converted
};
