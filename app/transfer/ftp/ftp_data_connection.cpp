#include "app/transfer/ftp/ftp_data_connection.h"

#include <poll.h>
#include <sys/sendfile.h>
#include <sys/socket.h>

#include <QDeadlineTimer>
#include <cerrno>

#include "app/transfer/incoming_file.h"

namespace {

constexpr int pieceSize = 512 << 10;

}  // namespace

FtpDataConnection FtpDataConnection::passive(const TcpSocket& control) {
    FtpDataConnection made(control);
    made.listener_ = TcpSocket::listening({control.local().address});
    return made;
}

FtpDataConnection FtpDataConnection::active(const TcpSocket& control, uint16_t port) {
    FtpDataConnection made(control);
    if (const uint32_t peer = control.peer().address) made.dataSocket_ = TcpSocket::connecting({peer, port});
    return made;
}

bool FtpDataConnection::await(const TcpSocket& socket, short events, int milliseconds) const {
    pollfd both[] = {{socket.handle(), events}, {control_->handle(), POLLRDHUP}};
    int ready = 0;
    do ready = poll(both, 2, milliseconds);
    while (ready < 0 && errno == EINTR);
    return ready > 0 && both[1].revents == 0;
}

bool FtpDataConnection::open() {
    const QDeadlineTimer patience(60'000);
    if (!listener_)  // one that couldn't connect must not pass for an empty upload
        return dataSocket_ && await(dataSocket_, POLLOUT, int(patience.remainingTime())) &&
               dataSocket_.peer().port != 0;
    while (!dataSocket_ && !patience.hasExpired() && await(listener_, POLLIN, int(patience.remainingTime()))) {
        TcpSocket::End from;
        TcpSocket caller = listener_.accept(&from);
        if (from.address == control_->peer().address) dataSocket_ = std::move(caller);
    }
    return bool(dataSocket_);
}

bool FtpDataConnection::writeData(QByteArrayView bytes) {
    while (!bytes.isEmpty() && await(dataSocket_, POLLOUT)) {
        const ssize_t sent = send(dataSocket_.handle(), bytes.data(), size_t(bytes.size()), 0);
        if (sent < 0 && errno != EAGAIN) break;
        if (sent > 0) bytes = bytes.sliced(sent);
    }
    return bytes.isEmpty();
}

bool FtpDataConnection::writeFile(int file) {
    while (await(dataSocket_, POLLOUT)) {
        const ssize_t sent = sendfile(dataSocket_.handle(), file, nullptr, pieceSize);
        if (sent == 0) return true;
        if (sent < 0 && errno != EAGAIN) break;
    }
    return false;
}

bool FtpDataConnection::readInto(IncomingFile& file) {
    QByteArray piece(pieceSize, Qt::Uninitialized);
    while (await(dataSocket_, POLLIN)) {
        const ssize_t got = recv(dataSocket_.handle(), piece.data(), pieceSize, 0);
        if (got == 0) return true;
        if (got < 0 ? errno != EAGAIN : !file.write({piece.constData(), got})) break;
    }
    return false;
}
