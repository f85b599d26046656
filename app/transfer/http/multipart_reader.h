#pragma once

#include <QByteArray>
#include <QString>
#include <functional>

// Finds the first file in the body of a multipart form, however the body is cut into pieces, and hands it on as it
// comes.
class MultipartReader {
  public:
    MultipartReader(const QByteArray& contentType, std::function<void(const QString& name)> begin,
                    std::function<void(QByteArrayView bytes)> content);

    void read(QByteArrayView piece);
    bool hasWholeFile() const { return state_ == State::done; }

  private:
    enum class State { beforePart, heading, content, done, broken };
    bool readHeading();  // these two answer whether there may be more to read in what waits
    bool readToDelimiter();

    const std::function<void(const QString&)> begin_;
    const std::function<void(QByteArrayView)> content_;
    const QByteArray delimiter_;
    QByteArray waiting_ = "\r\n";  // the first delimiter needs no line end before it
    State state_ = State::beforePart;
};
