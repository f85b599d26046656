#include "app/transfer/http/multipart_reader.h"

#include <QRegularExpression>

namespace {

QByteArray delimiterOf(const QByteArray& contentType) {
    static const QRegularExpression boundary(R"re(boundary=(?|"([^"]*)"|([^;\s]*)))re",
                                             QRegularExpression::CaseInsensitiveOption);
    return "\r\n--" + boundary.match(QString::fromLatin1(contentType)).captured(1).left(256).toLatin1();
}

}  // namespace

MultipartReader::MultipartReader(const QByteArray& contentType, std::function<void(const QString&)> begin,
                                 std::function<void(QByteArrayView)> content)
    : begin_(std::move(begin)), content_(std::move(content)), delimiter_(delimiterOf(contentType)) {}

void MultipartReader::read(QByteArrayView piece) {
    if (state_ == State::done || state_ == State::broken) return;
    waiting_.append(piece);
    while (state_ == State::heading ? readHeading() : readToDelimiter()) {
    }
}

bool MultipartReader::readHeading() {
    constexpr int longestHeading = 16 << 10;
    static const QRegularExpression fileName(R"re(;\s*filename="([^"]*)")re",
                                             QRegularExpression::CaseInsensitiveOption);
    const qsizetype end = waiting_.indexOf("\r\n\r\n");
    if (end < 0) {
        if (waiting_.size() > longestHeading) state_ = State::broken;
        return false;
    }
    const QRegularExpressionMatch match = fileName.match(QString::fromUtf8(waiting_.first(end)));
    waiting_.remove(0, end + 4);
    state_ = match.hasMatch() ? State::content : State::beforePart;
    if (match.hasMatch()) begin_(match.captured(1).section(u'\\', -1));  // some browsers send the whole path
    return true;
}

bool MultipartReader::readToDelimiter() {
    const qsizetype found = waiting_.indexOf(delimiter_);
    // The last bytes may be the beginning of one.
    const qsizetype certain = found >= 0 ? found : std::max<qsizetype>(0, waiting_.size() - delimiter_.size() + 1);
    if (state_ == State::content) content_(QByteArrayView(waiting_).first(certain));
    waiting_.remove(0, found >= 0 ? found + delimiter_.size() : certain);
    if (found < 0) return false;
    state_ = state_ == State::content ? State::done : State::heading;
    return state_ == State::heading;
}
