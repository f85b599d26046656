#include "app/transfer/http/transfer_site.h"

#include <QCache>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QUrl>
#include <mutex>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/transfer/http/form_command.h"
#include "app/transfer/http/listing_page.h"
#include "app/transfer/http/multipart_reader.h"
#include "app/transfer/incoming_file.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/localization.h"

namespace {

using Request = HttpServer::Request;
using Response = HttpServer::Response;

constexpr char htmlType[] = "text/html; charset=UTF-8";

std::mutex currentMutex;
QString currentURI = "/";  // of the folder listed last

// The folder that a client names, else the one listed last.
QString folderUri(const QString& named) {
    const std::lock_guard lock(currentMutex);
    return named.isEmpty() ? currentURI : named;
}

QString libraryPath(const QString& uri) {
    return LibraryPaths::confine(LibraryFiles::libraryFolder(), uri);
}

QString decodedHeader(const Request& request, const char* name) {
    return QUrl::fromPercentEncoding(request.headers.value(name));
}

Response notFound() {
    return {404, htmlType, "<html><body>Error 404, page not found!<body></html>", {}, {{"Server", "vesmira"}}};
}

bool isFolder(const QString& uri) {
    return DiskNames::isSurely(DiskNames::Kind::folder, libraryPath(uri));
}

Response listing(const QString& uri, const QString& notice = {}) {
    if (!isFolder(uri)) {
        if (!uri.endsWith(u'/') || !isFolder("/")) return notFound();
        // Somebody may have removed the folder that a page shows: from there it goes on in the nearest one that is
        // left.
        QString left = "/", next = left;
        for (const QString& name : uri.split(u'/', Qt::SkipEmptyParts)) {
            next = left + name + u'/';
            if (!isFolder(next)) break;
            left = next;
        }
        Response response = listing(left, localized("This folder is gone") + ": " + next);
        response.status = 404;
        return response;
    }
    const QString folder = libraryPath(uri);
    // In an invisible frame over a game, taps on the game would delete films.
    return {.type = htmlType,
            .body = folderPage(folder, uri, notice).toUtf8(),
            .headers = {{"Cache-Control", "no-store"},
                        {"Content-Security-Policy", "frame-ancestors 'none'"},
                        {"X-Frame-Options", "DENY"}}};
}

std::optional<Response> fromWebRoot(const QString& uri) {
    QFile file(":/transfer/webroot" + uri);
    if (uri.lastIndexOf(u'/') != 0 || uri.startsWith("/.") || !QFileInfo(file).isFile() ||
        !file.open(QIODevice::ReadOnly))
        return {};
    const QString type = QMimeDatabase().mimeTypeForFile(uri, QMimeDatabase::MatchExtension).name();
    return Response{.type = type.toLatin1(), .body = file.readAll()};
}

// Whatever is in it, a browser must not run it: it would have the rights of our page.
Response download(const QString& path) {
    return {.type = path.contains("progressbar.xml") ? "text/xml" : "application/octet-stream",
            .file = path,
            .headers = {{"Content-Disposition",
                         "attachment; filename*=UTF-8''" + QUrl::toPercentEncoding(path.section(u'/', -1))},
                        {"X-Content-Type-Options", "nosniff"},
                        {"Content-Security-Policy", "sandbox"}}};
}

QByteArray textOf(IncomingFile::Result result) {
    return "{success:" + QByteArray::number(int(result)) + '}';
}

// A file that the page sends, by the key that it has given it. When a connection breaks, the page asks what has become
// of the file, and we may not have noticed yet.
struct SentFile {
    std::mutex mutex;
    std::weak_ptr<IncomingFile> arriving;
    bool hasArrived = false;

    static std::shared_ptr<SentFile> of(const QByteArray& key) {
        constexpr int mostKept = 1000, longestKey = 64;
        static std::mutex keptMutex;
        static auto& kept = *new QCache<QByteArray, std::shared_ptr<SentFile>>(mostKept);
        const auto made = std::make_shared<SentFile>();
        if (key.isEmpty() || key.size() > longestKey) return made;
        const std::lock_guard lock(keptMutex);
        if (const auto* known = kept.object(key)) return *known;
        kept.insert(key, new std::shared_ptr(made));
        return made;
    }
};

// A half that is left of an earlier try would only take the room of the next one.
bool hasArrived(const QByteArray& key) {
    const std::shared_ptr<SentFile> sent = SentFile::of(key);
    const std::lock_guard lock(sent->mutex);
    if (const std::shared_ptr<IncomingFile> half = sent->arriving.lock()) half->giveUp();
    return sent->hasArrived;
}

// The page asks before it sends a file: for the room, unless the file is there or its name taken. Browsers miss an
// answer that comes before they have sent the whole of it.
Response roomFor(const Request& request, const QString& folder) {
    using Result = IncomingFile::Result;
    const QString name = QUrl::fromPercentEncoding(request.query["room"]);
    QByteArray answer;
    if (hasArrived(request.query["upload"]))
        answer = textOf(Result::stored);
    else if (IncomingFile::isTaken(pathOfName(folder, name)))
        answer = textOf(Result::taken);
    else
        answer = QByteArray::number(Disks::roomAt(folder));
    return {.type = "text/plain", .body = answer, .headers = {{"Cache-Control", "no-store"}}};
}

Response get(const Request& request) {
    if (request.query.value("dl") != "yes") {
        if (const std::optional<Response> resource = fromWebRoot(request.path)) return *resource;
    }
    const QString path = libraryPath(request.path);
    const DiskNames::Kind kind = DiskNames::kindOf(path).untilKnown(DiskNames::Kind::nothing);
    if (kind == DiskNames::Kind::file) return download(path);
    if (kind == DiskNames::Kind::folder && request.query.contains("room")) return roomFor(request, path);
    if (kind == DiskNames::Kind::folder) {
        const std::lock_guard lock(currentMutex);
        currentURI = request.path;
    }
    return listing(request.path);
}

// Any page that is open in a browser on this network can post to us; the browser says which one it is.
bool isFromForeignPage(const Request& request) {
    const QString host = QUrl::fromEncoded("http://" + request.headers.value("host")).authority();
    return std::ranges::any_of(std::array{"origin", "referer"}, [&](const char* header) {
        return request.headers.contains(header) && QUrl::fromEncoded(request.headers.value(header)).authority() != host;
    });
}

class Upload : public HttpServer::Exchange {
  public:
    Upload(const Request& request, bool isMultipart)
        : folder_(libraryPath(folderUri(decodedHeader(request, "x-folder")))),
          sent_(SentFile::of(request.headers.value("x-upload"))) {
        const std::lock_guard lock(sent_->mutex);
        if (isMultipart) {
            form_.emplace(
                request.headers.value("content-type"), [this](const QString& name) { open(name); },
                [this](QByteArrayView bytes) { write(bytes); }, [this] { finish(); });
        } else {
            const QString name = decodedHeader(request, "x-file-name");
            open(name);
            file_->showInList(name, request.length);
            sent_->arriving = file_;
        }
    }

    void receive(QByteArrayView piece) override {
        const std::lock_guard lock(sent_->mutex);
        if (form_)
            form_->read(piece);
        else
            write(piece);
    }

    Response answer() override {
        const std::lock_guard lock(sent_->mutex);
        if (!form_) finish();
        file_.reset();
        const bool isCut = form_ && !form_->isWhole();
        const Result result = isCut ? Result::failed : worst_.value_or(Result::failed);
        sent_->hasArrived |= result == Result::stored;
        return {.type = "text/plain", .body = textOf(result)};
    }

  private:
    using Result = IncomingFile::Result;

    void open(const QString& name) {
        file_ = std::make_shared<IncomingFile>(pathOfName(folder_, name), IncomingFile::IfTaken::refuse);
        isChosen_ = !name.isEmpty();
    }
    void write(QByteArrayView bytes) {
        file_->write(bytes);
        isChosen_ |= !bytes.isEmpty();
    }
    void finish() {
        if (isChosen_) worst_ = std::max(worst_.value_or(Result::stored), file_->finish());
    }

    const QString folder_;
    std::optional<MultipartReader> form_;
    const std::shared_ptr<SentFile> sent_;
    std::shared_ptr<IncomingFile> file_;
    bool isChosen_ = false;  // a form's field without a file comes as one that has neither name nor content
    std::optional<Result> worst_;
};

class Command : public HttpServer::Exchange {
  public:
    static constexpr int longest = 64 << 10;

    void receive(QByteArrayView piece) override { body_.append(piece); }

    Response answer() override {
        const FormCommand command(body_);
        const QString uri = folderUri(command.folderUri());
        return listing(uri, command.carryOut(libraryPath(uri)));
    }

  private:
    QByteArray body_;
};

}  // namespace

std::unique_ptr<HttpServer::Exchange> TransferSite::serve(const Request& request) {
    if (request.method != "POST") return HttpServer::answerWith(get(request));
    if (isFromForeignPage(request)) return HttpServer::answerWith({.status = 403});
    const bool isMultipart = request.headers.value("content-type").toLower().contains("boundary=");
    if (isMultipart || request.headers.contains("x-file-name")) return std::make_unique<Upload>(request, isMultipart);
    if (request.length == 0) return HttpServer::answerWith(get(request));
    if (request.length > Command::longest) return HttpServer::answerWith({.status = 413});
    return std::make_unique<Command>();
}
