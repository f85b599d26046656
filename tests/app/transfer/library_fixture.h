// A library with a file in it, and with things that no client may reach.
#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QRandomGenerator>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QThreadPool>
#include <filesystem>
#include <fstream>

#include "app/data/library_files.h"
#include "platform/foundation/text_encoding.h"
#include "tests/support/program.h"

// The members at the end are initialised before the constructor's body runs, in the order they are
// declared: `sample` and `forbidden` need `outside`, and the body writes into `root`. Both links
// lead to things a client may not have, one to a folder outside the library and one to a hidden
// file in it.
class LibraryFixture : public testing::Test {
  protected:
    LibraryFixture() {
        write(at("film.mkv"), "old");
        write(at(".secret"), "secret");
        write(outside.filePath("secret"), "secret");
        write(sample, noise(700'000));
        QFile::link(outside.path(), at("out"));
        QFile::link(at(".secret"), at("alias"));
    }
    ~LibraryFixture() override {
        // A test that wrote through one of the links fails here, whatever it checked itself. A
        // stray file outside counts as well, since the list must match exactly.
        EXPECT_EQ(read(at(".secret")), "secret");
        EXPECT_EQ(QDir(outside.path()).entryList(QDir::Files), QStringList({"sample", "secret"}));
        QThreadPool::globalInstance()->waitForDone();  // our stores still tidy up behind them
        // Links are removed but not followed, so the folder outside lives on until `outside` is
        // destroyed.
        std::filesystem::remove_all(root.toStdString());
        // `write` makes no folders, so the next test needs this one to exist.
        QDir().mkpath(root);
    }

    QString at(const QString& name) const { return root + u'/' + name; }
    static void write(const QString& path, const QByteArray& bytes) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    // A missing file reads as "(missing)", which tells it from an empty one.
    static QByteArray read(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "(missing)";
    }
    // As an old disk has it: a folder with two films whose names look alike, and a link to the outside.
    void makeOldFolder() const {
        // The names are built as raw bytes, because they aren't valid UTF-8 and wouldn't survive
        // as a QString.
        const auto old = [](const char* name) {
            return '/' + TextEncodings::encode(name, "windows-1251")->toStdString();
        };
        const std::string folder = root.toStdString() + old("Старое кино");
        std::filesystem::create_directory(folder);
        std::ofstream(folder + old("Ирония судьбы.avi")) << "old name";
        std::ofstream(folder + "/Ирония судьбы.avi") << "new name";
        std::filesystem::create_directory_symlink(outside.path().toStdString(), folder + old("Наружу"));
    }
    // The size is the seed, so the same size gives the same bytes again.
    static QByteArray noise(int size) {
        QRandomGenerator random(static_cast<quint32>(size));
        QByteArray bytes(size, 0);
        for (char& byte : bytes) byte = char(random.bounded(256));
        return bytes;
    }
    // Events are handled while it waits, so servers and screens in this thread go on working.
    static bool eventually(const std::function<bool()>& condition) { return QTest::qWaitFor(condition, 60'000); }
    int halfFiles() const { return int(QDir(root).entryList({".Incoming*"}, QDir::Files | QDir::Hidden).size()); }

    static std::unique_ptr<QTcpSocket> connectTo(quint16 port, const QByteArray& bytes = {},
                                                 const char* from = "127.0.0.1") {
        auto socket = std::make_unique<QTcpSocket>();
        socket->bind(QHostAddress(from));
        socket->connectToHost(QHostAddress::LocalHost, port);
        EXPECT_TRUE(socket->waitForConnected(60'000));
        socket->write(bytes);
        // One wait may send just a part. An error or a minute without progress ends the loop.
        while (socket->bytesToWrite() > 0 && socket->waitForBytesWritten(60'000)) {
        }
        return socket;
    }

    const QString root = LibraryFiles::libraryFolder();
    const QTemporaryDir outside;
    const QString sample = outside.filePath("sample");
    const QString awkward = "Фильм - \"1\"  <b> it's 5%+.mkv";
    const QStringList forbidden{".secret", "alias", "out/secret",
                                "../../" + QDir(outside.path()).dirName() + "/secret"};
};

// GoogleTest finds this by the argument's type. Without the cut, a failed comparison could print
// 700,000 bytes.
inline void PrintTo(const QByteArray& bytes, std::ostream* out) {
    *out << bytes.left(400).toStdString();
}
