#pragma once

#include <QByteArray>
#include <QString>
#include <functional>

// Finds the files in the body of a multipart form, however the body is cut into pieces, and hands them on as they come:
// `begin`, `content` as often as it takes, `end`. The name is empty when it can't be read, and `end` never comes for a
// file that is cut.
class MultipartReader {
  public:
    MultipartReader(const QByteArray& contentType, std::function<void(const QString& name)> begin,
                    std::function<void(QByteArrayView bytes)> content, std::function<void()> end);

    void read(QByteArrayView piece);
    bool isWhole() const { return state_ == State::done; }  // the form has been read to its end

  private:
    enum class State { beforePart, heading, content, done, broken };
    bool readHeading();  // these two answer whether there may be more to read in what waits
    bool readToDelimiter();

    const std::function<void(const QString&)> begin_;
    const std::function<void(QByteArrayView)> content_;
    const std::function<void()> end_;
    const QByteArray delimiter_;
    QByteArray waiting_ = "\r\n";  // the first delimiter needs no line end before it
    State state_ = State::beforePart;
};
