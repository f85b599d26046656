#pragma once

#include <QByteArrayView>

#include "platform/net/tcp_socket.h"

class IncomingFile;

// The channel for one listing or file, always to the peer of the control connection. Its functions wait for as long as
// it takes, but fail at once when the control connection ends.
class FtpDataConnection {
  public:
    static FtpDataConnection passive(const TcpSocket& control);
    static FtpDataConnection active(const TcpSocket& control, uint16_t port);

    uint16_t passivePort() const { return listener_.local().port; }  // 0 when it couldn't listen
    bool open();                                                     // first; false when the client doesn't turn up

    bool writeData(QByteArrayView bytes);
    bool writeFile(int file);
    bool readInto(IncomingFile& file);  // until the client ends it

  private:
    explicit FtpDataConnection(const TcpSocket& control) : control_(&control) {}
    bool await(const TcpSocket& socket, short events, int milliseconds = -1) const;

    const TcpSocket* control_;
    TcpSocket listener_, dataSocket_;
};
