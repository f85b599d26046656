#include "platform/net/http_client.h"

#include <gtest/gtest.h>
#include <sched.h>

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

TEST(HttpClientTest, ReadsNamesAsSitesWriteThem) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("%D0%A4%20 1.mp4")", "Ф  1.mp4"},
        {R"("=?UTF-8?B?0KQ=?= =?koi8-r?q?=E6_2.mp4?=")", "ФФ 2.mp4"},
        {R"("100% sure.mp4")", "100% sure.mp4"},
        {R"("50%DEAL.mp4")", "50%DEAL.mp4"},
        {R"(%41.mp4; filename*=UTF-8''%2541.mp4)", "%41.mp4"},
    };
    for (const auto& [sent, name] : cases) {
        const HttpClient::Head head{200, {{"content-disposition", QByteArray("attachment; filename=") + sent}}};
        EXPECT_EQ(head.fileName().toStdString(), name);
    }
}

TEST(HttpClientTest, GivesUpAConnectionOfTheFormerNetwork) {
    bool allowed = false;
    // The namespace is that of this thread and of those that it starts. The server stays in reach, from another
    // address.
    std::thread([&] {
        const auto join = [](const char* lines) { return system(lines) == 0; };
        allowed = unshare(CLONE_NEWNET) == 0 && join(
                                                    "ip link set lo up && ip address add 10.7.0.2/32 dev lo &&"
                                                    "ip route replace local 10.7.0.9 dev lo src 10.7.0.2 table local");
        if (!allowed) return;
        std::promise<quint16> port;
        const std::jthread server([&](const std::stop_token& stop) {
            QTcpServer listener;
            listener.listen(QHostAddress::AnyIPv4);
            port.set_value(listener.serverPort());
            if (!listener.waitForNewConnection(60'000)) return;
            const std::unique_ptr<QTcpSocket> client(listener.nextPendingConnection());
            client->write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
            client->waitForBytesWritten(60'000);
            while (!stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        });
        const auto leave = [&](QByteArrayView) {
            return join(
                "ip address add 10.7.0.3/32 dev lo &&"
                "ip route replace local 10.7.0.9 dev lo src 10.7.0.3 table local &&"
                "ip address delete 10.7.0.2/32 dev lo");
        };
        const HttpClient::Request request{QUrl(QString("http://10.7.0.9:%1/").arg(port.get_future().get()))};
        const Failure failure = HttpClient::fetch(request, [](auto&&) { return true; }, leave, {});
        EXPECT_EQ(failure.code, FailureCode::serverLost) << "not only once it has been silent for long";
    }).join();
    if (!allowed) GTEST_SKIP() << "no network namespace can be made here";
}

}  // namespace
