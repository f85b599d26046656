/*
 * Turns a Response into a reply of libmicrohttpd and queues it. sendHttpReply takes the body from
 * memory or lets fromFile open the file, which is sent whole, as one range or, through Parts, as
 * several. On the way fromFile and fromParts change status, type and headers of the response they
 * are given, so sendHttpReply reads these only after the reply is made. A file that is sent
 * belongs to the reply and is closed with it.
 */
#include "platform/net/http_server_reply.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QUuid>

#include "platform/foundation/disk_names.h"
#include "platform/net/byte_ranges.h"

namespace {

// The last byte is counted in: first 0 and length 500 of 1200 give "bytes 0-499/1200".
QByteArray contentRange(ByteRange range, qint64 size) {
    return QStringLiteral("bytes %1-%2/%3").arg(range.first).arg(range.first + range.length - 1).arg(size).toLatin1();
}

MHD_Response* fromBytes(QByteArray bytes) {
    // The array dies with this function, hence the copy.
    return MHD(create_response_from_buffer)(size_t(bytes.size()), bytes.data(), MHD_RESPMEM_MUST_COPY);
}

// Several ranges of a file in one body, each after a heading of its own.
struct Parts {
    struct Part {
        QByteArray heading;
        ByteRange range;
    };
    int file;
    QList<Part> parts;

    // The library asks for bytes at a position of the whole body, which is walked part by part.
    // With a heading of 100 bytes and a range of 50 from byte 500, position 120 reads up to 30
    // bytes at 520. One call gives bytes of one heading or one range; the library asks again for
    // more.
    static ssize_t read(void* self, uint64_t position, char* buffer, size_t room) {
        const auto& [file, parts] = *static_cast<Parts*>(self);
        auto offset = qint64(position);
        for (const auto& [heading, range] : parts) {
            if (offset < heading.size()) {
                const qint64 count = std::min(qint64(room), heading.size() - offset);
                std::copy_n(heading.begin() + offset, count, buffer);
                return count;
            }
            offset -= heading.size();
            if (offset < range.length) {
                const qint64 count = std::min(qint64(room), range.length - offset);
                const ssize_t got = pread(file, buffer, size_t(count), range.first + offset);
                // The length is already promised, so a file that has shrunk is an error too.
                return got > 0 ? got : MHD_CONTENT_READER_END_WITH_ERROR;
            }
            offset -= range.length;
        }
        return MHD_CONTENT_READER_END_OF_STREAM;
    }

    static void free(void* self) {
        close(static_cast<Parts*>(self)->file);
        delete static_cast<Parts*>(self);
    }
};

MHD_Response* fromParts(int file, qint64 size, const QList<ByteRange>& ranges, HttpServer::Response& response) {
    const QByteArray boundary = QUuid::createUuid().toByteArray(QUuid::Id128);
    auto* body = new Parts{file};
    for (const ByteRange& range : ranges) {
        // Uses response.type as that of the file, so it has to run before the type becomes that of
        // the whole body.
        body->parts.append({"\r\n--" + boundary + "\r\nContent-Type: " + response.type +
                                "\r\nContent-Range: " + contentRange(range, size) + "\r\n\r\n",
                            range});
    }
    body->parts.append({"\r\n--" + boundary + "--\r\n"});
    qint64 length = 0;
    for (const auto& [heading, range] : body->parts) length += heading.size() + range.length;
    response.type = "multipart/byteranges; boundary=" + boundary;
    return MHD(create_response_from_callback)(uint64_t(length), 64 << 10, Parts::read, body, Parts::free);
}

// Also sets the status and the headers that go with it.
MHD_Response* fromFile(const HttpServer::Request& request, HttpServer::Response& response) {
    const QByteArray place = DiskNames::pathOnDisk(response.file);
    const int file = open(place.constData(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);  // a pipe would wait
    // The file is closed here because no reply will own it, and the new response drops the ETag
    // and whatever else was set.
    const auto refuse = [&](HttpServer::Response refusal) {
        if (file >= 0) close(file);
        response = std::move(refusal);
        return fromBytes({});
    };
    struct stat status {};
    if (file < 0 || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) return refuse({.status = 404});
    // O_NONBLOCK was for the opening alone; it goes once this is known to be a regular file.
    fcntl(file, F_SETFL, 0);

    // A download that goes on later must not join the halves of two different files.
    const qint64 size = status.st_size;
    const QByteArray tag =
        QStringLiteral("\"%1-%2.%3\"").arg(size).arg(status.st_mtim.tv_sec).arg(status.st_mtim.tv_nsec).toLatin1();
    response.headers.emplaceBack("ETag", tag);
    // Without If-Range the default makes this true. With another tag the range is ignored and the
    // whole file goes out.
    const bool isSameFile = request.headers.value("if-range", tag) == tag;
    const auto ranges = byteRanges(isSameFile ? request.headers.value("range") : QByteArray(), size);
    if (ranges && ranges->isEmpty())
        return refuse({.status = 416, .headers = {{"Content-Range", "bytes */" + QByteArray::number(size)}}});

    ByteRange range{0, size};
    if (ranges) {
        response.status = 206;
        if (ranges->size() > 1) return fromParts(file, size, *ranges, response);
        range = ranges->first();
        response.headers.emplaceBack("Content-Range", contentRange(range, size));
    }
    return MHD(create_response_from_fd_at_offset64)(uint64_t(range.length), file, uint64_t(range.first));
}

}  // namespace

MHD_Result sendHttpReply(MHD_Connection* connection, const HttpServer::Request& request,
                         HttpServer::Response response) {
    MHD_Response* reply = response.file.isEmpty() ? fromBytes(response.body) : fromFile(request, response);
    if (!reply) return MHD_NO;
    response.headers.emplaceBack("Accept-Ranges", "bytes");
    // By this, Vesmira's web browser on another device knows whom it has reached.
    if (response.status < 400) response.headers.emplaceBack("Server", "vesmira");
    if (!response.type.isEmpty()) response.headers.emplaceBack("Content-Type", response.type);
    for (const auto& [name, value] : response.headers)
        MHD(add_response_header)(reply, name.constData(), value.constData());
    const MHD_Result queued = MHD(queue_response)(connection, unsigned(response.status), reply);
    // Gives up our own reference; the queued reply keeps one until it is sent.
    MHD(destroy_response)(reply);
    return queued;
}
