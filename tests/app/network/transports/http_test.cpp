/*
 * Checks downloads over HTTP, from the request to the stored file. A path such as "redirect/",
 * "auth/" or "stall/" selects how the test server behaves, and tests for odd answers bring a small
 * server of their own. Requests go into the shared queue, and outcome() gives "whole", other bytes
 * or the reason of the failure. Later parts of a test build on the queue's last row and on files
 * that earlier parts left, so their order counts.
 */
#include <QTcpServer>
#include <QTcpSocket>

#include "app/network/downloads/downloads_view_controller.h"
#include "app/network/downloads/http_download.h"
#include "platform/net/web_cookies.h"
#include "tests/app/network/served_folder_test_screen.h"

namespace {

class HttpDownloadTest : public ServedFolderTestScreen {
  protected:
    HttpDownloadTest() : ServedFolderTestScreen("http") {}
    // The login goes into the address, as in a link that brings its own, and downloadOfLink has to
    // take it out again: the test below looks for the password in the stores.
    DownloadRequest link(const QString& path, const QString& login = {}) const {
        return downloadOfLink(QUrl(url(path, login)));
    }
};

// What a server sends instead of the film, be it an error, an empty answer or a login page, must
// not end up under the film's name.
TEST_F(HttpDownloadTest, OnlyTheFileItselfIsStored) {
    const struct {
        const char *path, *login, *outcome;
    } cases[] = {
        {"redirect/film.avi", "", "whole"},
        {"redirect/member/film.avi", "", "whole"},
        {"unsized/film.avi", "", "whole"},
        {"packed/film.avi", "", "whole"},
        {"redirect/auth/film.avi", "anna:geheim", "whole"},
        {"auth/film.avi", "anna:falsch", "The user name or the password is wrong."},
        {"auth/film.avi", "", "The server asks for a user name and a password."},
        {"gone.avi", "", "There is no such file on the server."},
        {"circle/film.avi", "", "The server's answer makes no sense."},
        {"astray/film.avi", "", "The server's answer makes no sense."},
        {"error/500", "", "The server has a problem of its own."},
        {"error/503", "", "The server is busy."},
        {"error/204", "", "The server's answer makes no sense."},
    };
    for (const auto& [path, login, expected] : cases) {
        const QString filePath = queue().add(link(path, login));
        EXPECT_EQ(outcome(), expected) << path;
        // Checks both directions: a file for "whole", and none at that path after a failure. Paths
        // in the queue begin below root.
        EXPECT_EQ(QFile::exists(root + filePath), expected == std::string("whole")) << path;
    }
    EXPECT_FALSE(stores().contains("geheim"));
    // The kind is told from the content, as "script/" serves all five alike. A byte order mark,
    // blank space and an XML declaration are passed over. The DOCTYPE alone decides nothing:
    // "html" makes a page, while "smil" is a subtitle format and is kept.
    for (const auto& [content, isPage] : {std::pair{"\xEF\xBB\xBF\n<script>location = '/login'</script>", true},
                                          {"<?xml version='1.0'?>\n<!DOCTYPE html>", true},
                                          {"<?xml version='1.0'?>\n<smil>", false},
                                          {"<!DOCTYPE smil PUBLIC '-//W3C//DTD SMIL 2.0//EN'>", false},
                                          {"\n<SAMI>", false}}) {
        serve("film.smi", content);
        queue().add(link("script/film.smi"));
        EXPECT_EQ(outcome(), isPage ? "The server sent a web page instead of the file." : "other bytes") << content;
    }
    // The second address is the page that led to the file, which the "guarded/" path asks for.
    queue().add(downloadOfLink(QUrl(url("guarded/film.avi")), QUrl(url("page.html?from=home"))));
    EXPECT_EQ(outcome(), "whole");
    queue().add(link("named/film.avi"));
    EXPECT_EQ(outcome(), "whole");
    // The address ends in film.avi, so this name can only come from the server's answer.
    EXPECT_EQ(queue().rows().last().filePath, "/Я b.avi");
}

TEST_F(HttpDownloadTest, AllServersOfASiteSeeItsCookies) {
    WebCookies::keep(QNetworkCookie::parseCookies("member=anna; domain=.films.localhost; path=/").first());
    for (const auto& [site, expected] :
         {std::pair{"www.films.localhost", "whole"},
          {"www.notfilms.localhost", "The server sent a web page instead of the file."}}) {
        queue().add(downloadOfLink(QUrl(url("mirror/member/film.avi").replace("127.0.0.1", site))));
        EXPECT_EQ(outcome(), expected) << site;
    }
    // But only the site itself is told which of its pages led there.
    const auto address = [&](const char* path) { return QUrl(url(path).replace("127.0.0.1", "www.films.localhost")); };
    queue().add(downloadOfLink(address("mirror/guarded/film.avi"), address("page.html")));
    EXPECT_EQ(outcome(), "whole");
}

// A server with a certificate that doesn't prove its name must give nothing, and the message names
// the host that was asked for.
TEST_F(HttpDownloadTest, NothingComesFromAServerWithAFalseCertificate) {
    const local_server impostor("https", served.path().toStdString());
    queue().add(downloadOfLink(QUrl(QString::fromStdString(impostor.url("film.avi")))));
    EXPECT_EQ(outcome(), "The server can't prove that it is \"localhost\".");
}

// Whatever it says: who has sent the beginning has the rest, too.
TEST_F(HttpDownloadTest, GoesOnWhenTheServerHasHadTrouble) {
    // The word in the path tells the server how to fail: by a status, or by an answer that is
    // otherwise useless. All of them must leave a download that can be tried again.
    for (const char* trouble : {"403", "404", "408", "429", "503", "page", "nameless"}) {
        queue().add(link(QString("trouble/%1/film.avi").arg(trouble)));
        tryAgainUntilWhole();
    }
}

TEST_F(HttpDownloadTest, AProxyThatHangsUpIsNoImpostor) {
    QTcpServer proxy;
    // Hangs up as soon as somebody connects, before any certificate could be sent. That is a lost
    // connection and no false identity, and so the download stays queued instead of failing for
    // good.
    QObject::connect(&proxy, &QTcpServer::newConnection, [&] { proxy.nextPendingConnection()->close(); });
    ASSERT_TRUE(proxy.listen(QHostAddress::LocalHost));
    queue().add(downloadOfLink(QUrl(QString("https://localhost:%1/a").arg(proxy.serverPort()))));
    EXPECT_EQ(outcome(), "The server closed the connection.");
    EXPECT_EQ(queue().rows().last().status, DownloadQueued);
}

TEST_F(HttpDownloadTest, ResumesToTheSameBytes) {
    serve("short.avi", film.left(1000));
    // Here present is the number of bytes already on the disk, and formerTotal the size the server
    // gave when they were fetched, or -1 if it gave none. The 1234 bytes are more than the 1000 of
    // short.avi, so there is nothing to continue; a former total of 5000 differs from the film's
    // size, so the file must be another one.
    const struct {
        const char* path;
        qint64 present, formerTotal;
        const char* outcome;
    } cases[] = {
        {"film.avi", 1234, film.size(), "whole"},
        {"plain/film.avi", 1234, film.size(), "whole"},  // which ignores the range
        {"film.avi", film.size(), film.size(), "whole"},
        {"script/film.avi", 1234, film.size(), "whole"},  // a film, though called a page
        {"packed/film.avi", 1234, -1, "whole"},
        {"script/film.avi", film.indexOf('<'), film.size(), "whole"},
        {"page/film.avi", 1234, film.size(), "The server sent a web page instead of the file."},
        {"misled/film.avi", 1234, film.size(), "The server's answer makes no sense."},
        {"short.avi", 1234, -1, "The server can't continue a download. Delete this one and start it again."},
        {"film.avi", 1234, 5000, "The file on the server has changed. Delete this download and start it again."},
        {"plain/film.avi", 1234, 5000, "The file on the server has changed. Delete this download and start it again."},
    };
    for (const auto& [path, present, formerTotal, expected] : cases) {
        DownloadRequest request = link(path);
        request.record.expectedSize = formerTotal;
        // One case cuts the film just before its first "<", so the rest that is sent begins like
        // markup. The check for web pages must not be misled by it in the middle of a film.
        resumeWith(request, film.left(present));
        EXPECT_EQ(outcome(), expected) << path << ' ' << present;
        // Whatever goes wrong, the part that was there is not shortened, so a later try loses
        // nothing.
        EXPECT_GE(QFileInfo(queue().rows().last().localFile()).size(), present);
    }

    // The bytes on the disk are not the beginning of this film. Joined to the rest they would make
    // a broken file, so the mismatch has to be noticed.
    resumeWith(link("unsized/film.avi"), "another film");
    EXPECT_TRUE(outcome().starts_with("The file on the server has changed."));
    // The bytes and the address are the same in both rounds, so the age given to the part decides
    // alone whether it still belongs to the file.
    for (const auto& [age, expected] : {std::pair{1, "whole"}, {60, "The file on the server has changed."}}) {
        resumeWith(link("new/film.avi"), film.left(1234), age);
        EXPECT_TRUE(outcome().starts_with(expected)) << age;
    }

    const QString filePath = queue().add(link("drop/film.avi"));
    int breaks = 0;
    // Each resume gets a bit further until the connection drops again. The limit of 20 ends the
    // loop if nothing is gained, and at least 3 breaks show that the film really came in pieces.
    for (; breaks < 20 && outcome() == "The connection to the server was lost."; breaks++) queue().resume(filePath);
    EXPECT_GE(breaks, 3);
    EXPECT_EQ(outcome(), "whole");
}

TEST_F(HttpDownloadTest, TheLengthOfThePartIsNotThatOfTheFile) {
    QTcpServer server;
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket* visitor = server.nextPendingConnection();
        // The total after the slash is wrong: it repeats the length of the part. From byte 40 on,
        // 60 bytes are promised and 20 come, which makes 60 on the disk. Measured by that total
        // the file would look complete; measured by the promise, 40 bytes are missing and the
        // connection was lost.
        visitor->write("HTTP/1.1 206 Partial Content\r\nContent-Length: 60\r\nContent-Range: bytes 40-99/60\r\n\r\n");
        visitor->write(film.mid(40, 20));
        visitor->disconnectFromHost();
    });
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    resumeWith(downloadOfLink(QUrl(QString("http://127.0.0.1:%1/a").arg(server.serverPort()))), film.left(40));
    EXPECT_EQ(outcome(), "The connection to the server was lost.");
}

TEST_F(HttpDownloadTest, TheScreenPausesResumesAndDeletes) {
    serve("done.avi", "done");
    queue().add(link("done.avi"));
    outcome();
    const QString filePath = queue().add(link("stall/film.avi"));
    // The server stops halfway, which gives a steady state to look at: the row must show half of
    // the film's size, 488.3KB of 976.6KB.
    ASSERT_TRUE(waitFor([&] { return QFileInfo(root + filePath).size() == film.size() / 2; }));

    openMenu("Downloader");
    auto* screen = screens().menuViewController()->view()->findChild<DownloadsViewController*>();
    ASSERT_TRUE(screen);
    TableView* table = screen->table();
    EXPECT_TRUE(waitFor([&] { return textsIn(row(table, "film.avi")) == "film.avi | 488.3KB/976.6KB"; }));
    EXPECT_EQ(textsIn(row(table, "done.avi")), "done.avi | /done.avi");

    tap(row(table, "film.avi"), "Pause");
    EXPECT_TRUE(touch::waitFor([] { return queue().isIdle(); }, 20'000));  // long before the silence would end it
    // "Cancel" keeps the paused download, which is why it can be resumed and completed afterwards.
    tap(row(table, "film.avi"), "Delete");
    tap(alert(), "Cancel");
    tap(row(table, "film.avi"), "Resume");
    ASSERT_EQ(outcome(), "whole");
    // Now it is finished, and deleting it takes away the row but not the film: film.avi is still
    // among the files at the end.
    tap(row(table, "film.avi"), "Delete");

    queue().add(link("silent/other.avi"));
    ASSERT_TRUE(waitFor([&] { return table->rowCount(0) == 1; }));
    tap(row(table, "other.avi"), "Delete");
    EXPECT_EQ(closeAlert(), "Delete selected files? | “other.avi”");

    queue().add(link("auth/secret.avi"));
    EXPECT_EQ(outcome(), "The server asks for a user name and a password.");
    // Two lines of text need at least twice the height of the smallest label. The long reason must
    // be wrapped, not cut off.
    const auto hasRoom = [](const Label* reason) { return reason->height() >= 2 * reason->minimumSizeHint().height(); };
    EXPECT_TRUE(waitFor([&] { return hasRoom(row(table, "secret.avi")->detailLabel()); })) << "all of it is seen";
    tap(row(table, "secret.avi"), "Delete");
    closeAlert();
    // Clears the list of what is finished; the file done.avi stays.
    tap(screen->navigationController()->view(), "Clear");
    EXPECT_TRUE(queue().rows().isEmpty());
    EXPECT_EQ(filesIn(), "done.avi film.avi");
    screen->dismiss();
}

}  // namespace
