/*
 * Cuts a multipart body into its parts while it arrives, holding back only what can't be judged
 * yet. Each piece joins the waiting bytes, and read then alternates between looking for a
 * delimiter and reading the heading behind it, until a step needs more bytes or the form ends. The
 * callbacks run inside read.
 */
#include "app/transfer/http/multipart_reader.h"

#include <QRegularExpression>

namespace {

QByteArray delimiterOf(const QByteArray& contentType) {
    // Quoted or bare, the boundary lands in group 1. A bare one ends at a semicolon or space:
    // "boundary=abc; x" gives "\r\n--abc".
    static const QRegularExpression boundary(R"re(boundary=(?|"([^"]*)"|([^;\s]*)))re",
                                             QRegularExpression::CaseInsensitiveOption);
    return "\r\n--" + boundary.match(QString::fromLatin1(contentType)).captured(1).left(256).toLatin1();
}

}  // namespace

MultipartReader::MultipartReader(const QByteArray& contentType, std::function<void(const QString&)> begin,
                                 std::function<void(QByteArrayView)> content, std::function<void()> end)
    : begin_(std::move(begin)),
      content_(std::move(content)),
      end_(std::move(end)),
      delimiter_(delimiterOf(contentType)) {}

void MultipartReader::read(QByteArrayView piece) {
    if (state_ == State::done || state_ == State::broken) return;
    waiting_.append(piece);
    while (state_ == State::heading ? readHeading() : readToDelimiter()) {
    }
}

bool MultipartReader::readHeading() {
    constexpr int longestHeading = 16 << 10;
    static const QRegularExpression file(R"(;\s*filename\*?=)", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression fileName(R"re(;\s*filename="([^"]*)")re",
                                             QRegularExpression::CaseInsensitiveOption);
    if (waiting_.startsWith("--")) {  // behind the last delimiter
        state_ = State::done;
        return false;
    }
    const qsizetype end = waiting_.indexOf("\r\n\r\n");
    if (end < 0) {
        // A heading that doesn't end must not fill the memory. From here on read ignores further
        // pieces, and isWhole stays false.
        if (waiting_.size() > longestHeading) state_ = State::broken;
        return false;
    }
    const QString heading = QString::fromUtf8(waiting_.first(end));
    waiting_.remove(0, end + 4);
    const bool isFile = heading.contains(file);
    // The bytes of a part that isn't a file are dropped up to the next delimiter, as those before
    // the first one are.
    state_ = isFile ? State::content : State::beforePart;
    // Some browsers send the whole path.
    if (isFile) begin_(fileName.match(heading).captured(1).section(u'\\', -1));
    return true;
}

bool MultipartReader::readToDelimiter() {
    const qsizetype found = waiting_.indexOf(delimiter_);
    // The last bytes may be the beginning of one.
    const qsizetype certain = found >= 0 ? found : std::max<qsizetype>(0, waiting_.size() - delimiter_.size() + 1);
    // The view points into the waiting bytes, so it must be handed on before they are removed.
    if (state_ == State::content) content_(QByteArrayView(waiting_).first(certain));
    waiting_.remove(0, found >= 0 ? found + delimiter_.size() : certain);
    if (found < 0) return false;
    if (state_ == State::content) end_();
    state_ = State::heading;
    return true;
}
