#include <QRegularExpression>
#include <QUrl>

#include "app/transfer/http/multipart_reader.h"
#include "app/transfer/http/transfer_site.h"
#include "app/transfer/incoming_file.h"
#include "app/transfer/upload_record.h"
#include "platform/foundation/localization.h"
#include "tests/app/transfer/library_fixture.h"
#include "tests/support/disk.h"

namespace {

QString escaped(const QString& text) {
    return QUrl::toPercentEncoding(text);
}

class TransferSiteTest : public LibraryFixture {
  protected:
    QByteArray ask(const QString& path, const QStringList& options = {}) {
        return curl(options + QStringList{QString("http://127.0.0.1:%1/").arg(server.port()) + path}).output;
    }
    int status(const QString& path, const QStringList& options = {}) {
        return ask(path, options + QStringList{"-o", "/dev/null", "-w", "%{http_code}"}).toInt();
    }
    QByteArray upload(const QString& name, const QString& folder = "/") {
        return ask(
            "", {"--data-binary", u'@' + sample, "-H", "x-file-name: " + escaped(name), "-H", "X-Folder: " + folder});
    }

    HttpServer server{0, TransferSite::serve};
};

TEST_F(TransferSiteTest, TakesListsSendsRenamesAndDeletes) {
    ask("", {"-d", "createFolder=A+b%2B&folder=/"});
    EXPECT_EQ(upload(awkward, "/A%20b+/"), "{success:1}");
    EXPECT_EQ(read(at("A b+/" + awkward)), read(sample));
    EXPECT_EQ(UploadRecord::all().value(0).path, at("A b+/" + awkward));

    const QByteArray page = ask("A%20b+");
    for (const char* piece : {"&quot;1&quot;  &lt;b&gt; it's", "&lt;b&gt; it\\'s 5%+.mkv', 2, 1)", "683.59 KB"})
        EXPECT_TRUE(page.contains(piece)) << piece;
    EXPECT_FALSE(page.contains("<b>"));
    EXPECT_EQ(ask("A%20b+/" + escaped(awkward) + "?dl=yes"), read(sample));

    // Who names no folder means the one listed last; who names one isn't disturbed by that.
    EXPECT_EQ(ask("", {"-F", "note=x", "-F", "file=@" + sample + ";filename=film.mkv"}), "{success:1}");
    EXPECT_EQ(read(at("A b+/film.mkv")), read(sample));
    EXPECT_TRUE(ask("", {"-d", "renameFile=film.mkv&ID=" + escaped(awkward)}).contains("couldn't be renamed"));
    write(at("A b+/" + awkward.chopped(4) + ".en.srt"), "words");
    ask("", {"-d", "renameFile=new.mkv&ID=" + escaped(awkward)});
    EXPECT_EQ(read(at("A b+/new.mkv")), read(sample));
    EXPECT_EQ(read(at("A b+/new.en.srt")), "words");
    EXPECT_EQ(upload("film.mkv"), "{success:2}");
    EXPECT_EQ(ask("?room=film.mkv"), "{success:2}") << "the page doesn't send it for nothing";
    EXPECT_EQ(read(at("film.mkv")), "old");
    ask("", {"-d", "deleteFile=film.mkv&ID=&folder=%2F"});
    EXPECT_FALSE(QFile::exists(at("film.mkv")));
    EXPECT_GT(ask("?room=film.mkv").toLongLong(), 0);
    EXPECT_TRUE(QFile::exists(at("A b+/film.mkv")));
}

TEST_F(TransferSiteTest, LeavesOutTheSignsThatACardRefuses) {
    const WindowsCard card(at("Card"));
    if (!card.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    EXPECT_EQ(upload("News: 20:00?.mkv", "/Card"), "{success:1}");
    EXPECT_EQ(read(at("Card/News 2000.mkv")), read(sample));
    EXPECT_EQ(UploadRecord::all().value(0).path, at("Card/News 2000.mkv"));
    EXPECT_EQ(upload("News: 20:00?.mkv", "/Card"), "{success:2}");
}

TEST_F(TransferSiteTest, StoresAllFilesOfAFormOrSaysThatItHasnt) {
    const auto send = [&](const QStringList& names) {
        QStringList fields{"-H", "X-Folder: /"};
        for (const QString& name : names) fields += {"-F", "file=@" + sample + ";filename=" + name};
        return ask("", fields);
    };
    EXPECT_EQ(send({"a", "b"}), "{success:1}");
    EXPECT_EQ(send({"c", "film.mkv", "d"}), "{success:2}");
    EXPECT_EQ(send({"film.mkv", ".hidden", "e"}), "{success:3}");
    for (const char* name : {"a", "b", "c", "d", "e"}) EXPECT_EQ(read(at(name)), read(sample)) << name;
    EXPECT_EQ(read(at("film.mkv")), "old");

    const QByteArray field = "--b\r\nContent-Disposition: form-data; name=\"file\"; filename=";
    const std::pair<QByteArray, const char*> rest[] = {
        {"\"\"\r\n\r\n\r\n--b--\r\n", "{success:1}"},  // where nothing was chosen
        {"\"\"\r\n\r\nfilm\r\n--b--\r\n", "{success:3}"},
        {"\"cut", "{success:3}"},
    };
    for (const auto& [second, answer] : rest) {
        const QByteArray name = QByteArray::number(second.size());
        write(outside.filePath("sample"), field + '"' + name + "\"\r\n\r\nfilm\r\n" + field + second);
        EXPECT_EQ(ask("", {"-H", "Content-Type: multipart/form-data; boundary=b", "-H", "X-Folder: /", "--data-binary",
                           u'@' + sample}),
                  answer);
        EXPECT_EQ(read(at(name)), "film");
    }
}

TEST_F(TransferSiteTest, ReachesNamesThatArentUtf8) {
    makeOldFolder();
    const QString folder = escaped("Старое кино") + '/', film = escaped("Ирония судьбы"),
                  inFolder = "&folder=" + folder;
    EXPECT_TRUE(ask("").contains("Старое кино"));
    const QByteArray page = ask(folder);
    EXPECT_TRUE(page.contains("Ирония судьбы.avi") && page.contains("Ирония судьбы 2.avi"));
    EXPECT_FALSE(page.contains("Наружу"));
    EXPECT_EQ(status(folder + escaped("Наружу/secret")), 404);
    EXPECT_EQ(upload("new", folder + escaped("Наружу")), "{success:3}");
    EXPECT_EQ(upload("Ирония судьбы 2.avi", folder), "{success:2}");

    EXPECT_EQ(ask(folder + film + ".avi"), "new name");
    EXPECT_EQ(ask(folder + film + "%202.avi"), "old name");
    ask("", {"-d", "renameFile=a.avi&ID=" + film + "+2.avi" + inFolder});
    EXPECT_EQ(ask(folder + "a.avi"), "old name");
    ask("", {"-d", "deleteFile=" + film + ".avi" + inFolder});
    EXPECT_EQ(status(folder + film + ".avi"), 404);
    ask("", {"-d", "createFolder=b" + inFolder});
    EXPECT_EQ(upload("Новое.avi", folder + "b"), "{success:1}");
    EXPECT_EQ(ask(folder + "b/" + escaped("Новое.avi")), read(sample));
    ask("", {"-d", "deleteFile=" + folder.chopped(1) + "&folder=/"});
    EXPECT_FALSE(ask("").contains("Старое кино"));

    // A page that still shows it leads on.
    EXPECT_EQ(status(folder + "b/"), 404);
    const QByteArray left = ask(folder + "b/");
    EXPECT_TRUE(left.contains("This folder is gone: /Старое кино/") && left.contains("data-folder=\"/\""))
        << left.data();
    EXPECT_EQ(status(QString("a/").repeated(60'000)), 404);
}

TEST_F(TransferSiteTest, SendsLibraryFilesAsNothingThatRuns) {
    write(at("page.html"), "");
    EXPECT_EQ(ask("page.html", {"-w", "%{http_code} %{content_type} %header{server}"}),
              "200 application/octet-stream vesmira");
    EXPECT_EQ(ask("pagecontent.css", {"-o", "/dev/null", "-w", "%{content_type}"}), "text/css");
}

TEST_F(TransferSiteTest, LetsNoForeignPageFrameIt) {
    const QStringList headers{"-o", "/dev/null", "-w", "%header{x-frame-options} %header{content-security-policy}"};
    for (const char* page : {"", "gone/"}) EXPECT_EQ(ask(page, headers), "DENY frame-ancestors 'none'") << page;
}

TEST_F(TransferSiteTest, KeepsClientsToWhatTheLibraryShows) {
    for (const QString& path : forbidden + QStringList{"out", "out/new", "..", "film.mkv/x"}) {
        SCOPED_TRACE(path.toStdString());
        EXPECT_EQ(status(path), 404);
        EXPECT_EQ(status(escaped(path)), 404);
        EXPECT_EQ(upload(path), "{success:3}");
        EXPECT_EQ(upload("new", path), "{success:3}");
        for (const char* command : {"deleteFile=", "renameFile=shown&ID=", "createFolder="})
            ask("", {"-d", command + escaped(path) + "&folder=/"});
    }
    ask("", {"-d", "deleteFile=&folder=/"});
    ask("", {"-d", "renameFile=.hidden&ID=film.mkv&folder=/"});
    for (const char* header : {"Origin: http://evil.example", "Origin: null", "Referer: http://127.0.0.1:1/"})
        EXPECT_EQ(status("", {"-d", "deleteFile=film.mkv&folder=/", "-H", header}), 403);
    EXPECT_EQ(QDir(root).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList({"alias", "film.mkv", "out"}));
    EXPECT_EQ(ask("").count("class=\"n\""), 1);
}

// A foreign page can give this device's address to its own name.
TEST_F(TransferSiteTest, AnswersToItsOwnNamesOnly) {
    const std::pair<QString, int> cases[] = {
        {"127.0.0.1", 200},
        {"localhost:55555", 200},
        {"Some-Phone.local", 200},
        {QSysInfo::machineHostName().toUpper(), 200},
        {"evil.example", 403},
        {"127.0.0.1.evil.example:55555", 403},
        {"", 403},
    };
    for (const auto& [name, answer] : cases)
        EXPECT_EQ(status("film.mkv", {"-H", name.isEmpty() ? "Host;" : "Host: " + name}), answer) << name.toStdString();
    const QString page = "http://evil.example";
    EXPECT_EQ(status("", {"-H", "Host: evil.example", "-H", "Origin: " + page, "-d", "deleteFile=film.mkv"}), 403);
    EXPECT_TRUE(QFile::exists(at("film.mkv")));

    // Home routers give names too, and whoever types one learns what to type instead.
    const QByteArray way = "href=\"http://127.0.0.1:" + QByteArray::number(server.port()) + "/\"";
    EXPECT_TRUE(ask("", {"-H", "Host: phone.fritz.box"}).contains(way));
}

TEST_F(TransferSiteTest, HalfRequestsKeepNobodyOut) {
    const auto upload = connectTo(
        server.port(),
        "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: slow\r\nX-Folder: /\r\nContent-Length: 8\r\n\r\nhalf");
    ASSERT_TRUE(eventually([&] { return halfFiles() == 1; }));
    std::vector<std::unique_ptr<QTcpSocket>> silent;
    for (int i = 0; i < 128; i++) {
        const std::string from = "127.0.0." + std::to_string(2 + i / 32);
        silent.push_back(connectTo(server.port(), "GET / HTTP/1.1\r\n", from.c_str()));
    }
    EXPECT_EQ(ask("film.mkv"), "old");
    upload->write("half");
    upload->waitForBytesWritten();
    EXPECT_TRUE(eventually([&] { return read(at("slow")) == "halfhalf"; }));
}

TEST_F(TransferSiteTest, TheSecondOfTwoUploadsHearsThatItsNameIsTaken) {
    const auto late = connectTo(
        server.port(),
        "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: two\r\nX-Folder: /\r\nContent-Length: 4\r\n\r\nla");
    ASSERT_TRUE(eventually([&] { return halfFiles() == 1; }));
    EXPECT_EQ(upload("two"), "{success:1}");
    late->write("te");
    QByteArray answer;
    EXPECT_TRUE(eventually([&] {
        late->waitForReadyRead(10);  // false when it has arrived already
        return (answer += late->readAll()).contains("{success:2}");
    }));
    EXPECT_EQ(read(at("two")), read(sample));
    EXPECT_TRUE(UploadRecord::all()[0].failure.startsWith("This name is taken."));
}

// A phone that sleeps loses its connection, which looks open from here for another minute.
TEST_F(TransferSiteTest, TellsWhatHasBecomeOfAFileWhoseConnectionBroke) {
    const auto lost = connectTo(server.port(),
                                "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: photo\r\nX-Folder: /\r\n"
                                "X-Upload: 0.7\r\nContent-Length: 8\r\n\r\nhalf");
    ASSERT_TRUE(eventually([&] { return halfFiles() == 1; }));
    EXPECT_GT(ask("?room=photo&upload=0.7").toLongLong(), 0);
    EXPECT_EQ(halfFiles(), 0) << "the next try needs its room";
    lost->write("late");
    QByteArray answer;
    EXPECT_TRUE(eventually([&] {
        lost->waitForReadyRead(10);
        return (answer += lost->readAll()).contains("{success:3}");
    }));
    EXPECT_EQ(ask("", {"--data-binary", u'@' + sample, "-H", "X-File-Name: photo", "-H", "X-Folder: /", "-H",
                       "X-Upload: 0.7"}),
              "{success:1}");
    EXPECT_EQ(read(at("photo")), read(sample));
    EXPECT_EQ(ask("?room=photo&upload=0.7"), "{success:1}") << "who has missed the answer doesn't send it again";
    EXPECT_EQ(ask("?room=photo&upload=0.8"), "{success:2}");
}

TEST_F(TransferSiteTest, LeavesNoHalfFile) {
    write(at(".Incoming-of-a-crash"), "half");
    auto socket = connectTo(
        server.port(),
        "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: cut\r\nX-Folder: /\r\nContent-Length: 9\r\n\r\nhalf");
    ASSERT_TRUE(eventually([] { return UploadRecord::all().size() == 1; }));
    IncomingFile::removeLeftovers(root);
    EXPECT_EQ(halfFiles(), 1) << "the one that is arriving stays";
    socket.reset();
    EXPECT_TRUE(eventually([] { return UploadRecord::all()[0].status == UploadRecord::stopped; }));
    EXPECT_EQ(halfFiles(), 0);

    const QString unended = "--b\r\nContent-Disposition: form-data; filename=\"cut\"\r\n\r\nhalf";
    EXPECT_EQ(ask("", {"-H", "Content-Type: multipart/form-data; boundary=b", "--data-binary", unended}),
              "{success:3}");
    EXPECT_FALSE(QFile::exists(at("cut")));

    for (int size : {10, 5'000, 2'000'000}) connectTo(server.port(), noise(size));
    EXPECT_EQ(ask("film.mkv"), "old");
}

TEST_F(TransferSiteTest, TellsOfAFullDisk) {
    const SmallDisk disk(64, at("small"));
    if (!disk.isMounted()) GTEST_SKIP() << "can't mount here";
    EXPECT_EQ(ask("small/?room"), "32768") << "the page sends nothing larger, and something is left for the stores";
    EXPECT_EQ(upload("big", "/small"), "{success:3}");
    EXPECT_TRUE(QDir(disk.path()).isEmpty(QDir::Files | QDir::Hidden));
}

TEST_F(TransferSiteTest, RefusesAFileThatIsTooLongForItsDisk) {
    fatPlace = root.toUtf8();
    EXPECT_TRUE(ask("").contains("data-longest=\"4294967295\""));
    const auto socket =
        connectTo(server.port(),
                  "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: a\r\nContent-Length: 4294967296\r\n\r\nhalf");
    EXPECT_TRUE(eventually([] {
        return !UploadRecord::all().isEmpty() &&
               UploadRecord::all().last().failure == "This disk takes no files of 4 GB or more.";
    }));
    fatPlace.clear();
}

TEST(UploadRecordsTest, EndWithTheOldestThatHaveArrived) {
    UploadRecord::removeAll();
    UploadRecord::uploadBegan("film", "/.film", 9);
    for (int i = 0; i < 205; i++) UploadRecord::uploadBegan("song", "/song " + QString::number(i), 1);
    const QList<UploadRecord> kept = UploadRecord::all();
    EXPECT_EQ(kept.size(), 200);
    EXPECT_EQ(kept.first().name, "film") << "is on its way";
    EXPECT_EQ(kept.last().path, "/song 204");
    UploadRecord::removeAll();
}

TEST(MultipartReaderTest, FindsTheFilesWhereverTheBodyIsCut) {
    const QByteArray content = "\r\n--ed\r\n\r\n--edg\r";
    const QByteArray body =
        "--edge\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n1\r\n--edge\r\n"
        "Content-Disposition: form-data; name=\"f\"; filename=\"C:\\films\\a%20;.avi\"\r\n\r\n" +
        content + "\r\n--edge\r\nContent-Disposition: form-data; name=\"f\"; filename=b\r\n\r\n2\r\n--edge--\r\n";
    for (qsizetype size = 1; size <= body.size(); ++size) {
        QByteArray got;
        MultipartReader reader(
            "multipart/form-data; Boundary=\"edge\"", [&](const QString& name) { got += name.toUtf8(); },
            [&](QByteArrayView bytes) { got.append(bytes); }, [&] { got += '|'; });
        for (qsizetype at = 0; at < body.size(); at += size) reader.read(body.mid(at, size));
        EXPECT_TRUE(reader.isWhole());
        ASSERT_EQ(got, "a%20;.avi" + content + "|2|") << size;
    }
}

TEST_F(TransferSiteTest, HasEveryTextOfThePageTranslated) {
    setPreferredLanguage("zh-Hans");
    for (const QFileInfo& file : QDir(":/transfer").entryInfoList({"*.html"})) {
        for (const auto& text : QRegularExpression(R"(\[\[(.+?)\]\])").globalMatch(QString(read(file.filePath()))))
            EXPECT_NE(localized(text.captured(1)).toStdString(), text.captured(1).toStdString());
    }
    setPreferredLanguage("en");
}

}  // namespace
