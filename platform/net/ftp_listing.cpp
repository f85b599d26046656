#include "platform/net/ftp_listing.h"

#include <QRegularExpression>

namespace {

constexpr qsizetype longestLine = 16 << 10;

int monthNamed(const QString& name) {
    static const QStringList months = QString("jan feb mar apr may jun jul aug sep oct nov dec").split(u' ');
    return int(months.indexOf(name.toLower())) + 1;
}

// 03-21-19  02:05PM       <DIR>          Films
std::optional<FtpListingEntry> windowsEntry(const QString& line) {
    static const QRegularExpression form(
        R"(^(\d\d)-(\d\d)-(\d{2,4}) +(\d\d?):(\d\d) ?([AP]M)? +(?:(<DIR>) +|([\d,]+) )(.+)$)");
    const QRegularExpressionMatch found = form.match(line);
    if (!found.hasMatch()) return {};
    const auto number = [&](int group) { return found.captured(group).toInt(); };
    int year = number(3), hour = number(4);
    if (year < 100) year += year < 70 ? 2000 : 1900;
    if (found.hasCaptured(6)) hour = hour % 12 + (found.captured(6) == u"PM" ? 12 : 0);
    return FtpListingEntry{found.captured(9).toLatin1(), found.hasCaptured(7),
                           found.captured(8).remove(u',').toLongLong(),
                           QDateTime({year, number(1), number(2)}, {hour, number(5)})};
}

bool canBeAskedFor(const QByteArray& name) {
    return name != "." && name != ".." && !name.contains('/') && !name.contains('\r') && !name.contains('\0');
}

}  // namespace

// drwxr-xr-x   2 anna  users   4096 Mar 21 14:05 Films
std::optional<FtpListingEntry> FtpListing::unixEntry(const QString& line) const {
    static const QRegularExpression form(
        // Links, owner and group as most servers have them: "root 0 4096" could also be a date.
        R"(^(?<kind>[-dlbcps])[-a-zA-Z]{9}(?:[^ ]*(?: +[^ ]+){3}|.*?) +(?<size>\d+) +)"
        R"((?:(?<iso>\d{4}-\d\d-\d\d)|(?<month>\d{0,2}[^ \d][^ ]*) +(?<day>\d\d?))"
        R"(|(?<dayFirst>\d\d?) (?<monthLast>[^ \d]+)))"
        R"( +(?:(?<hour>\d\d?):(?<minute>\d\d)|(?<year>\d{4})) (?<name>.+)$)");
    const QRegularExpressionMatch found = form.match(line);
    if (!found.hasMatch()) return {};
    const auto text = [&](const char* group) { return found.captured(QString::fromLatin1(group)); };

    const int month = monthNamed(text("month") + text("monthLast")), day = (text("day") + text("dayFirst")).toInt();
    QDate date(text("year").isEmpty() ? today_.year() : text("year").toInt(), month, day);
    if (text("year").isEmpty() && (!date.isValid() || date > today_.addDays(1))) date = {today_.year() - 1, month, day};
    if (!text("iso").isEmpty()) date = QDate::fromString(text("iso"), Qt::ISODate);

    FtpListingEntry entry{text("name").toLatin1(), text("kind") == u"d", text("size").toLongLong(),
                          QDateTime(date, {text("hour").toInt(), text("minute").toInt()})};
    if (text("kind") == u"l") {  // nothing tells what a link leads to, but files have endings
        const bool leadsToFolder = entry.name.endsWith('/');
        entry.name = text("name").section(" -> ", 0, 0).toLatin1();
        entry.isFolder = leadsToFolder || !entry.name.contains('.');
        entry.size = -1;
    }
    return entry;
}

QList<FtpListingEntry> FtpListing::read(QByteArrayView bytes) {
    QByteArrayList lines = rest_.append(bytes).split('\n');
    rest_ = lines.takeLast();
    QList<FtpListingEntry> entries;
    for (const QByteArray& raw : lines) {
        const QString line = QString::fromLatin1(raw.endsWith('\r') ? raw.chopped(1) : raw);  // a character a byte
        if (line.isEmpty() || line.startsWith(u"total ")) continue;
        std::optional<FtpListingEntry> entry = unixEntry(line);
        if (!entry) entry = windowsEntry(line);
        (entry ? hasKnownLines_ : hasUnknownLines_) = true;
        if (entry && canBeAskedFor(entry->name)) entries.append(*entry);
    }
    return entries;
}

bool FtpListing::isEndless() const {
    return rest_.size() > longestLine;
}

bool FtpListing::makesSense() const {
    return !isEndless() && (hasKnownLines_ || !hasUnknownLines_);
}
