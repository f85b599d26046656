#pragma once

#include <QImage>
#include <QString>
#include <optional>

struct AVDictionary;
struct AVFormatContext;

// A look into a file of music or a film, without playing it. It waits for the disk, so it is not for the main thread.
// A file that can't be read answers everything with nothing.
class MediaProbe {
  public:
    explicit MediaProbe(const QString& path);
    ~MediaProbe();
    MediaProbe(const MediaProbe&) = delete;
    MediaProbe& operator=(const MediaProbe&) = delete;

    QString tag(const char* name) const;      // by FFmpeg's names: "title", "artist", "creation_time"...
    QString fileTag(const char* name) const;  // the same without those of tracks, which in films describe the track
    QImage artwork() const;
    QImage thumbnail(int side);  // the middle of the first picture, square and upright

  private:
    std::optional<QByteArray> unmarkedBytes(const char* value) const;
    QString valueIn(const AVDictionary* tags, const char* name) const;

    const QString path_;
    AVFormatContext* context_ = nullptr;
    QByteArray charset_ = "WINDOWS-1252";  // of all texts that don't tell theirs
};
