/*
 * Wraps non-blocking IPv4 sockets that close themselves. listening(), connecting() and accept()
 * each pass a new handle through the constructor, which sets its options. A negative handle stands
 * for no socket, and is what failures lead to. An End holds address and port in the byte order of
 * this machine; callWith() and endOf() convert them at the border to the system.
 */
#include "platform/net/tcp_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace {

constexpr int handleFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

void setOption(int handle, int level, int option, int value) {
    setsockopt(handle, level, option, &value, sizeof value);
}

int callWith(int (*call)(int, const sockaddr*, socklen_t), int handle, TcpSocket::End end) {
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(end.port), .sin_addr = {htonl(end.address)}};
    return call(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

TcpSocket::End endOf(const sockaddr_in& address) {
    return {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
}

TcpSocket::End endBy(int (*ask)(int, sockaddr*, socklen_t*), int handle) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // A socket without such an end, for example one not yet connected, gives an empty End.
    if (ask(handle, reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
    return endOf(address);
}

}  // namespace

// Connections inherit these from the socket that listens, whoever accepts them.
TcpSocket::TcpSocket(int handle) : handle_(handle) {
    if (handle < 0) return;
    setOption(handle, IPPROTO_TCP, TCP_NODELAY, 1);
    setOption(handle, SOL_SOCKET, SO_KEEPALIVE, 1);
    // A silent peer is probed after 30 s, then every 10 s; after 4 probes without an answer the
    // connection is given up, about 70 s in all.
    setOption(handle, IPPROTO_TCP, TCP_KEEPIDLE, 30);
    setOption(handle, IPPROTO_TCP, TCP_KEEPINTVL, 10);
    setOption(handle, IPPROTO_TCP, TCP_KEEPCNT, 4);
}

TcpSocket::~TcpSocket() {
    if (handle_ >= 0) close(handle_);
}

TcpSocket TcpSocket::listening(End at) {
    TcpSocket made(socket(AF_INET, SOCK_STREAM | handleFlags, 0));
    // Lets a restarted server bind while old connections on its port are still in TIME_WAIT.
    setOption(made.handle_, SOL_SOCKET, SO_REUSEADDR, 1);
    // If the port can't be had, the address is tried without it; local() tells which port it
    // became.
    if (callWith(bind, made.handle_, at) != 0 && callWith(bind, made.handle_, {at.address}) != 0) return {};
    if (listen(made.handle_, SOMAXCONN) != 0) return {};
    return made;
}

TcpSocket TcpSocket::connecting(End to) {
    TcpSocket made(socket(AF_INET, SOCK_STREAM | handleFlags, 0));
    // A non-blocking connect usually ends later, so the socket returned may still be connecting.
    if (callWith(connect, made.handle_, to) != 0 && errno != EINPROGRESS) return {};
    return made;
}

TcpSocket TcpSocket::accept(End* from) const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // Accepted sockets don't inherit the non-blocking flag on Linux, so it is given anew. With
    // nobody waiting, the handle is negative and the address stays zero.
    TcpSocket accepted(accept4(handle_, reinterpret_cast<sockaddr*>(&address), &size, handleFlags));
    if (from) *from = endOf(address);
    return accepted;
}

TcpSocket::End TcpSocket::local() const {
    return endBy(getsockname, handle_);
}

TcpSocket::End TcpSocket::peer() const {
    return endBy(getpeername, handle_);
}
