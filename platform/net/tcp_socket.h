#pragma once

#include <cstdint>
#include <utility>

// An IPv4 socket for servers that run on threads of their own. It never blocks, closes with the object, and notices
// within about a minute that its peer has left the network. What fails gives an invalid one.
class TcpSocket {
  public:
    struct End {
        uint32_t address = 0;  // in the order of this machine; 0 stands for every interface
        uint16_t port = 0;     // 0 lets the system choose
    };

    TcpSocket() = default;
    TcpSocket(TcpSocket&& other) noexcept : handle_(other.release()) {}
    TcpSocket& operator=(TcpSocket other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~TcpSocket();

    static TcpSocket listening(End at);           // at another port if that one is taken
    static TcpSocket connecting(End to);          // becomes writable when it has got there, or failed to
    TcpSocket accept(End* from = nullptr) const;  // `from` is known also when the peer has left already

    explicit operator bool() const { return handle_ >= 0; }
    int handle() const { return handle_; }
    int release() { return std::exchange(handle_, -1); }
    End local() const;
    End peer() const;  // all 0 unless connected

  private:
    explicit TcpSocket(int handle);

    int handle_ = -1;
};
