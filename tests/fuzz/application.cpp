// What comes to the application from outside: requests of browsers and FTP clients, answers of servers and cast
// receivers, and files that it keeps.
#include <netinet/in.h>
#include <sys/socket.h>

#include <QCoreApplication>
#include <QDir>
#include <cstdlib>

#include "app/data/library_files.h"
#include "app/store/feeds/rss_reader.h"
#include "app/store/feeds/store_answer_parser.h"
#include "app/transfer/ftp/ftp_connection.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/http/transfer_site.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/property_list.h"
#include "platform/net/cast/cast_message.h"
#include "platform/net/ftp_listing.h"
#include "tests/fuzz/fuzz.h"

namespace {

QByteArray byteArray(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size())};
}

void write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size()) abort();
}

// The library as clients find it: with a way out that they mustn't take.
class Library {
  public:
    Library() {
        QDir().mkpath(root_ + "/folder");
        QDir().mkpath(outside_);
        write(root_ + "/film.mkv", "film");
        write(outside_ + "/secret", "secret");
        QFile::link(outside_, root_ + "/out");
    }
    ~Library() {
        MainThread::runPending();
        if (QDir(outside_).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot) != QStringList("secret"))
            abort();
        QDir(root_).removeRecursively();
    }

  private:
    const QString root_ = LibraryFiles::libraryFolder(), outside_ = qEnvironmentVariable("TEST_TMPDIR") + "/outside";
};

// A line with the path, lines with headers, an empty one, and the body.
void askTransferSite(std::span<const uint8_t> bytes) {
    const Library library;
    const QByteArray text = byteArray(bytes);
    const qsizetype end = text.indexOf("\n\n");
    QByteArray body = end < 0 ? QByteArray() : text.mid(end + 2);
    QList<QByteArray> lines = text.left(end).split('\n');
    HttpServer::Request request{.method = body.isEmpty() ? "GET" : "POST",
                                .path = QString::fromUtf8(QByteArray::fromPercentEncoding(lines.takeFirst())),
                                .length = body.size()};
    for (const QByteArray& line : lines) {
        const qsizetype colon = line.indexOf(':');
        if (colon > 0) request.headers.insert(line.first(colon).toLower(), line.mid(colon + 1).trimmed());
    }
    const auto exchange = TransferSite::serve(request);
    for (; !body.isEmpty(); body.remove(0, 100)) exchange->receive(body.left(100));
    exchange->answer();
}

// The lines of a client who has logged in already.
void talkToFtpServer(std::span<const uint8_t> bytes) {
    static FtpServer server(0, "");
    static const TcpSocket listener = TcpSocket::listening({INADDR_LOOPBACK});
    const QByteArray lines = byteArray(bytes.first(std::min<size_t>(bytes.size(), 1000)));
    if (lines.toLower().contains("pass")) return;  // a wrong one takes a second
    const Library library;
    const TcpSocket client = TcpSocket::connecting(listener.local()), socket = listener.accept();
    if (send(client.handle(), lines.constData(), size_t(lines.size()), 0) != lines.size()) abort();
    shutdown(client.handle(), SHUT_WR);
    std::atomic<bool> isLoggedIn = true;
    FtpConnection(socket, server, isLoggedIn).serve();
}

void readFtpListing(std::span<const uint8_t> bytes) {
    FtpListing listing(QDate(2026, 2, 28));
    for (size_t i = 0; i < bytes.size(); i += 100)
        listing.read(byteArray(bytes.subspan(i, std::min<size_t>(100, bytes.size() - i))));
    listing.finish();
}

void readCastMessage(std::span<const uint8_t> bytes) {
    const auto message = CastMessage::parse(byteArray(bytes));
    if (message && !CastMessage::parse(message->framed().mid(CastMessage::headerSize))) abort();
}

void readFeed(std::span<const uint8_t> bytes) {
    const QByteArray answer = byteArray(bytes);
    readRssItems(answer);
    for (const auto type : {StoreContentType::musicSearch, StoreContentType::topMovies, StoreContentType::newReleases})
        StoreAnswerParser::parse(answer, type);
    StoreAnswerParser::parseGenres(answer, "");
}

// What can be read must come back the same when it has been written.
void readAndStoreList(std::span<const uint8_t> bytes) {
    const QString path = QString::fromStdString(fuzz_file(bytes)), copy = path + ".copy";
    PropertyList& list = PropertyList::at(path);
    const QVariantMap map = list.map();
    if (map.isEmpty() || !PropertyList::at(copy).setMap(map)) return;
    std::rename(QFile::encodeName(copy).constData(), QFile::encodeName(path).constData());
    if (list.map() != map) abort();
}

}  // namespace

std::map<std::string, fuzz_parser> fuzz_parsers() {
    qputenv("VESMIRA_HOME", qgetenv("TEST_TMPDIR") + "/library");  // nobody's own files are touched
    static int count = 0;
    static QCoreApplication application(count, nullptr);
    MainThread::isForgiven = true;  // else lists tell what was known of them, and read their files later
    qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    return {{"http", askTransferSite}, {"ftp", talkToFtpServer}, {"listing", readFtpListing},
            {"cast", readCastMessage}, {"feeds", readFeed},      {"plist", readAndStoreList}};
}
