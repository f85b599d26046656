#include <sys/resource.h>
#include <sys/socket.h>

#include <QElapsedTimer>
#include <QRegularExpression>
#include <QTcpServer>
#include <QUrl>
#include <csignal>

#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/transfer/ftp/ftp_password.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/upload_record.h"
#include "platform/foundation/credentials.h"
#include "tests/app/transfer/library_fixture.h"
#include "tests/support/disk.h"

namespace {

class FtpServerTest : public LibraryFixture {
  protected:
    QString url(const QString& path) const {
        return QString("ftp://me:123456@127.0.0.1:%1/").arg(server->port()) + QUrl::toPercentEncoding(path, "/");
    }
    QByteArray reply() {
        while (!control->canReadLine() && control->waitForReadyRead(60'000)) {
        }
        return control->readLine().trimmed();
    }
    QByteArray say(const QByteArray& line) {
        control->write(line + "\r\n");
        return reply();
    }
    void call() {
        control = connectTo(server->port());
        EXPECT_EQ(reply(), "220 Vesmira FTP server ready.");
    }
    void logIn() {
        call();
        say("USER me");
        EXPECT_EQ(say("PASS 123456"), "230 User me logged in.");
    }
    quint16 passivePort() { return say("EPSV").split('|').value(3).toUShort(); }
    static QByteArray readAll(QTcpSocket& socket) {
        while (socket.waitForReadyRead(60'000)) {
        }
        return socket.readAll();
    }

    std::optional<FtpServer> server{std::in_place, 0, "123456"};
    std::unique_ptr<QTcpSocket> control;
};

TEST_F(FtpServerTest, WorksWithCurlInEveryMode) {
    for (const QStringList& mode :
         {QStringList{"--epsv"}, {"--disable-epsv"}, {"-P", "-"}, {"-P", "-", "--disable-eprt"}}) {
        write(at(awkward), "to be replaced");
        EXPECT_EQ(curl(mode + QStringList{"-T", sample, url(awkward)}).code, 0);
        EXPECT_EQ(read(at(awkward)), read(sample));
        EXPECT_EQ(curl(mode + QStringList{url(awkward)}).output, read(sample));
        EXPECT_EQ(curl(mode + QStringList{"-C", "2", url(awkward)}).output, read(sample).mid(2));
    }
}

TEST_F(FtpServerTest, WorksWithLftp) {
    const QString script =
        "set net:max-retries 1; set cmd:fail-exit yes; mkdir Новая; cd Новая; put %1 -o 'a <\"b'; "
        "set ftp:passive-mode no; mv 'a <\"b' 'c - d'; cat 'c - d'; glob rm *; cd ..; rmdir Новая";
    const Ran ran = runProgram("lftp", {"-c", "open " + url("") + "; " + script.arg(sample)});
    EXPECT_EQ(ran.code, 0);
    EXPECT_TRUE(ran.output.contains(read(sample)));
    EXPECT_FALSE(QFile::exists(at("Новая")));
}

TEST_F(FtpServerTest, ReachesNamesThatArentUtf8) {
    makeOldFolder();
    const QString script =
        "set net:max-retries 1; set cmd:fail-exit yes; cd 'Старое кино'; cls -1; cat 'Ирония судьбы 2.avi'; "
        "put %1 -o 'Ирония судьбы 2.avi'; mv 'Ирония судьбы 2.avi' a; mkdir b/c; put %1 -o b/c/d; "
        "rm 'Ирония судьбы.avi'; cls -1; cd ..; rm -r 'Старое кино'";
    const Ran ran = runProgram("lftp", {"-c", "open " + url("") + "; " + script.arg(sample)});
    EXPECT_EQ(ran.code, 0);
    EXPECT_EQ(ran.output, "Ирония судьбы 2.avi\nИрония судьбы.avi\nold namea\nb/\n");
    EXPECT_EQ(curl({"--list-only", url("")}).output.trimmed(), "film.mkv");
}

TEST_F(FtpServerTest, FindsWhatAMacHasNamedByItsWholePath) {
    const QString folder = QString("Größe").normalized(QString::NormalizationForm_D);
    QDir(root).mkpath(folder + "/Müller");
    logIn();
    for (const char* line : {"RNFR /film.mkv", "RNTO /Größe/Müller/é.mkv", "MKD /Größe/Neü", "CWD /Größe/Müller/../Neü",
                             "RNFR /Größe/Müller/é.mkv", "RNTO é.mkv"})
        EXPECT_NE(say(line).left(1), "5") << line;
    const QString film = at(folder + "/Neü/é.mkv");
    EXPECT_EQ(read(film), "old");

    ResumeRecords::save(film, {600, 3600});
    say("RNFR é.mkv");
    EXPECT_EQ(say("RNTO é.mkv").left(3), "250");
    EXPECT_TRUE(ResumeRecords::find(film)) << "it hasn't taken the place of another one";
    EXPECT_EQ(say("SIZE " + QByteArray("/ü").repeated(5000)).left(3), "550") << "the disk was asked for each part";
}

TEST_F(FtpServerTest, TakesBlanksForPartsOfNames) {
    QDir(root).mkdir(" ");
    EXPECT_EQ(curl({"-X", "LIST -a  ", url("")}).output.trimmed(), "total 0");
    logIn();
    for (const QString name : {" film.mkv", "film.mkv "}) {
        EXPECT_EQ(say("DELE " + name.toUtf8()).left(3), "550") << "there is only film.mkv";
        EXPECT_EQ(curl({"-T", sample, url(name)}).code, 0);
        EXPECT_EQ(read(at(name)), read(sample));
    }
    EXPECT_EQ(read(at("film.mkv")), "old");
}

TEST_F(FtpServerTest, AnswersEveryLine) {
    call();
    QElapsedTimer clock;
    clock.start();
    const std::pair<QByteArray, QByteArray> dialogue[] = {
        {"DELE film.mkv", "530"},
        {"PASV", "530"},
        {"USER", "501"},
        {"user  me", "331 Password required for me"},
        {"PASS 123457", "530"},
        {"SIZE film.mkv", "530"},
        {"PASS 123456", "230"},
        {"", "500"},
        {"\xff\xfe", "500"},
        {"Dance", "500 'Dance': command not understood."},
        {"MLST", "502"},
        {"OPTS UTF8 ON", "200"},
        {"PORT 1,2,3", "501"},
        {"EPRT |1|", "501"},
        {"REST -3", "501"},
        {"REST 3", "350"},
        {"LIST", "425"},
        {"STOR b", "425"},  // whole: only the list was to begin later
        {"REST 3", "350"},
        {"STOR b", "551"},
        {"RNTO x", "550"},
        {"CWD ..", "550"},
        {"CDUP", "250"},
        {"MKD a/b", "250"},
        {"MKD a", "550 Error a exists"},
        {"RMD a", "550"},
        {"RETR a", "550 a: Not a plain file."},
        {"STOR a", "553"},
        {"CWD a/./b", "250"},
        {"PWD", "257 \"/a/b/\" is the current directory."},
        {"DELE", "501"},
        {"DELE /", "550"},
        {"RNFR ../../film.mkv", "350"},
        {"RNTO /a", "550"},
        {"RNTO .x", "550"},
        {"RNTO x", "250"},
        {"SIZE /a/b/x", "213 3"},
        {"DELE /a", "250"},
        {"QUIT", "221-"},
    };
    for (const auto& [line, answer] : dialogue) EXPECT_EQ(say(line).left(answer.size()), answer) << line.data();
    EXPECT_GE(clock.elapsed(), 1000) << "the price of the wrong password";

    for (int size : {10, 5'000, 200'000}) connectTo(server->port(), noise(size));
    logIn();
}

TEST_F(FtpServerTest, KeepsClientsToWhatTheLibraryShows) {
    logIn();
    for (const QString& path : forbidden + QStringList{"out", "out/new"}) {
        for (const char* verb : {"RETR ", "SIZE ", "DELE ", "RMD ", "RNFR ", "CWD ", "STOR ", "MKD "})
            EXPECT_EQ(say(verb + path.toUtf8()).left(2), "55") << verb << path.toStdString();
    }
    EXPECT_EQ(curl({"-X", "LIST out", url("")}).output.trimmed(), "total 0");
    EXPECT_EQ(curl({"--list-only", url("")}).output.trimmed(), "film.mkv");
}

TEST_F(FtpServerTest, ListsInTheChosenEncodingAndOnlyToItsPeer) {
    SettingsStore::set("FTPEncodingKey", "Cyrillic (Windows-1251)");
    server.emplace(0, "123456");
    write(at("old"), "");
    std::filesystem::last_write_time(at("old").toStdString(), {});  // 2174
    QFile::rename(at("film.mkv"), at("и\u0306"));
    QFile::setPermissions(at("и\u0306"), QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
    logIn();
    EXPECT_EQ(say("OPTS UTF8 ON").left(3), "502");
    EXPECT_EQ(say("SIZE \xe9"), "213 3");

    const quint16 port = passivePort();
    EXPECT_EQ(say("LIST -la").left(3), "150");
    EXPECT_EQ(readAll(*connectTo(port, {}, "127.0.0.2")), "");
    const QByteArray listing = readAll(*connectTo(port));
    const QRegularExpression form(
        "^total 2\r\n.* \\w{3} \\d\\d  2174 old\n-rw----r--     1 .{12} .{12} {10}3 \\w{3} \\d\\d \\d\\d:\\d\\d "
        "\\xe9\n$");
    EXPECT_TRUE(form.match(QString::fromLatin1(listing)).hasMatch()) << listing.data();
    EXPECT_EQ(reply(), "226 Transfer complete.");

    QTcpServer own;
    ASSERT_TRUE(own.listen(QHostAddress::LocalHost));
    say("EPRT |1|127.0.0.2|" + QByteArray::number(own.serverPort()) + '|');
    EXPECT_TRUE(own.waitForNewConnection(60'000));
}

TEST_F(FtpServerTest, ThoseWhoDontLogInKeepNobodyOut) {
    logIn();
    std::vector<std::unique_ptr<QTcpSocket>> silent;
    for (int i = 0; i < 64; i++)
        silent.push_back(connectTo(server->port(), {}, ("127.0.0." + std::to_string(2 + i / 16)).c_str()));
    EXPECT_EQ(curl({url("film.mkv")}).output, "old");
    EXPECT_EQ(say("SIZE film.mkv"), "213 3");
}

TEST_F(FtpServerTest, AnUploadThatFailsLeavesTheOldFile) {
    using Data = std::unique_ptr<QTcpSocket>;
    const std::function<void(Data&)> mishaps[] = {
        [&](Data& data) {
            const linger reset{1, 0};
            setsockopt(int(data->socketDescriptor()), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
            data.reset();
            EXPECT_EQ(reply().left(3), "426");
        },
        [&](Data& data) {
            control->write("ABOR\r\n");
            control->flush();
            data.reset();
            EXPECT_EQ(reply().left(3), "426");
        },
        [&](Data& data) { control.reset(), data.reset(); },
        [&](Data&) { server.reset(); },
    };
    for (const auto& mishap : mishaps) {
        logIn();
        Data data = connectTo(passivePort(), "half");
        ASSERT_EQ(say("STOR film.mkv").left(3), "150");
        mishap(data);
        EXPECT_TRUE(eventually([&] { return halfFiles() == 0; }));
        EXPECT_EQ(read(at("film.mkv")), "old");
    }
}

TEST_F(FtpServerTest, AnUploadIsntBrokenOffByTheNextLine) {
    logIn();
    auto data = connectTo(passivePort(), "new");
    say("STOR film.mkv");
    control->write("SIZE about\r\n");
    control->flush();
    data.reset();
    EXPECT_EQ(reply().left(3), "226");
    EXPECT_EQ(reply().left(3), "550");
    EXPECT_EQ(read(at("film.mkv")), "new");
}

TEST_F(FtpServerTest, TellsOfAFullDisk) {
    const SmallDisk disk(64, at("small"));
    if (!disk.isMounted()) GTEST_SKIP() << "can't mount here";
    logIn();
    const auto data = connectTo(passivePort());
    say("STOR small/big");
    data->write(noise(100'000));
    data->waitForBytesWritten();
    EXPECT_TRUE(eventually([&] { return control->canReadLine(); }));
    EXPECT_EQ(reply().left(3), "452");
    EXPECT_TRUE(QDir(disk.path()).isEmpty(QDir::Files | QDir::Hidden));
    EXPECT_EQ(UploadRecord::all().last().failure, "There is no room left on this disk.");
}

TEST_F(FtpServerTest, TellsOfAFileThatIsTooLongForItsDisk) {
    logIn();
    const auto data = connectTo(passivePort());
    say("STOR big");
    signal(SIGXFSZ, SIG_IGN);
    constexpr rlimit shorter{50'000, RLIM_INFINITY}, any{RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &shorter);
    data->write(noise(100'000));
    data->waitForBytesWritten();
    EXPECT_TRUE(eventually([&] { return control->canReadLine(); }));
    setrlimit(RLIMIT_FSIZE, &any);
    EXPECT_EQ(reply().left(3), "552");
    EXPECT_EQ(UploadRecord::all().last().failure, "This disk takes no files of 4 GB or more.");
}

TEST_F(FtpServerTest, KeepsItsPasswordFromOtherUsersOfTheDevice) {
    const Credentials::Account inKeyring{.scheme = "ftp", .host = "localhost", .user = "Wi-Fi"};
    Credentials::setPassword(inKeyring, "012345");  // where it once was
    EXPECT_EQ(FtpPassword::kept(), "012345");
    EXPECT_FALSE(Credentials::password(inKeyring));
    Credentials::setPassword(inKeyring, "999999");
    EXPECT_EQ(FtpPassword::kept(), "012345") << "the keyring isn't asked again";
    EXPECT_EQ(read(at(".FtpPassword")), "012345");
    EXPECT_FALSE(QFile::permissions(at(".FtpPassword")) & (QFile::ReadGroup | QFile::ReadOther));

    Credentials::remove(inKeyring);
    QFile::remove(at(".FtpPassword"));
    SettingsStore::set("FtpServerPassword", "543210");  // and before that
    EXPECT_EQ(FtpPassword::kept(), "543210");
    EXPECT_FALSE(read(LibraryFiles::settingsFile()).contains("543210"));
}

}  // namespace
