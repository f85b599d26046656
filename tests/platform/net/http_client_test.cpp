#include "platform/net/http_client.h"

#include <gtest/gtest.h>

#include <QTcpServer>
#include <QTcpSocket>
#include <future>
#include <thread>

namespace {

TEST(HttpClientTest, ASlowDiskDoesNotFillTheMemory) {
    constexpr qint64 much = 100 << 20;
    std::atomic<qint64> sent = 0;
    std::promise<quint16> port;
    const std::jthread server([&](std::stop_token stop) {
        QTcpServer listener;
        listener.listen(QHostAddress::LocalHost);
        port.set_value(listener.serverPort());
        if (!listener.waitForNewConnection(60'000)) return;
        const std::unique_ptr<QTcpSocket> client(listener.nextPendingConnection());
        client->write("HTTP/1.1 200 OK\r\n\r\n");
        for (const QByteArray piece(1 << 20, 'x'); sent < much && !stop.stop_requested(); sent += piece.size()) {
            client->write(piece);
            while (client->bytesToWrite() > 0 && !stop.stop_requested()) client->waitForBytesWritten(50);
        }
    });
    qint64 underway = -1;
    const auto storeSlowly = [&](QByteArrayView) {
        while (std::exchange(underway, sent.load()) != sent)
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
        return false;
    };
    const HttpClient::Request request{QUrl(QString("http://127.0.0.1:%1/").arg(port.get_future().get()))};
    EXPECT_TRUE(HttpClient::fetch(request, [](auto&&) { return true; }, storeSlowly, {}).empty());
    EXPECT_LT(underway, much / 2);
}

}  // namespace
