#pragma once

#include "app/convert/conversion.h"

// The conversion of a whole film while its preview plays. It goes on when the playback screen closes. Main thread only.
class BackgroundConversion : public QObject {
    Q_OBJECT
  public:
    static BackgroundConversion& shared();

    // "Film_Preview.mp4" stands for "Film.mp4"; empty for what is no preview.
    static QString wholeFileOf(const QString& preview);

    void convertFullMovie(const QString& source, const QString& preview);  // nothing while one runs
    void cancelConvert();

    bool is_fullmovie_converting() const { return conversion_ != nullptr; }
    float convertPercentage() const { return conversion_ ? conversion_->convertPercentage() : 0; }
    QString currentDestPath() const { return conversion_ ? conversion_->currentDestPath() : QString(); }

  signals:
    void began();
    void changed();  // it has begun, come further or ended
    void completed(const QString& wholeFile);

  private:
    using QObject::QObject;

    std::unique_ptr<Conversion> conversion_;
};
