// The application, and a folder with a film in it for a server to serve.
#pragma once

#include <QRandomGenerator>
#include <QTemporaryDir>
#include <filesystem>
#include <fstream>

#include "tests/app/network/network_test_screen.h"
#include "tests/support/local_server.h"

class ServedFolderTestScreen : public NetworkTestScreen {
  protected:
    explicit ServedFolderTestScreen(const char* kind) : server(kind, served.path().toStdString()) {
        QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(film.data()), film.size() / 4);
        serve("film.avi", film);
    }
    void SetUp() override {
        NetworkTestScreen::SetUp();
        ASSERT_TRUE(server.port()) << "the server says above why it doesn't start";
    }
    void TearDown() override {
        for (const DownloadRecord& row : QList(queue().rows())) queue().remove(row.filePath);
        EXPECT_TRUE(waitFor([] { return queue().isIdle(); }));
        closeAlert();
        std::filesystem::remove_all(served.path().toStdString());  // Qt can't name all of these files
        QDir().mkpath(served.path());
        NetworkTestScreen::TearDown();
    }

    // The name is bytes, in any encoding.
    void serve(const QByteArray& name, const QByteArray& content) const {
        const std::filesystem::path path = served.path().toStdString() + '/' + name.toStdString();
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << content.toStdString();
    }
    QString url(const QString& path, const QString& login = {}) const {
        return QString::fromStdString(server.url(path.toStdString(), login.toStdString()));
    }

    static DownloadQueue& queue() { return DownloadQueue::shared(); }
    // How the newest download has ended: "whole", or its failure.
    std::string outcome() const {
        if (!waitFor([] { return queue().isIdle(); }) || queue().rows().isEmpty()) return "no end";
        closeAlert();
        const DownloadRecord& row = queue().rows().last();
        if (row.status != DownloadCompleted) return row.failure.text();
        return contentOf(row.localFile()) == film ? "whole" : "other bytes";
    }
    // A download that was stopped so many seconds ago, when it had these bytes, and is resumed now.
    void resumeWith(DownloadRequest request, const QByteArray& bytes, int age = 0) const {
        request.record.hasFile = true;
        request.name.prepend(QString::number(queue().rows().size()));  // nobody else has that
        write(request.name, bytes);
        QFile part(root + u'/' + request.name);
        ASSERT_TRUE(part.open(QFile::ReadWrite) &&
                    part.setFileTime(QDateTime::currentDateTime().addSecs(-age), QFile::FileModificationTime));
        queue().add(request);
    }
    // The same for one that its server has failed, and that waits for it.
    void tryAgainUntilWhole() const {
        for (int i = 0; i < 10 && outcome() != "whole"; i++) {
            const DownloadRecord row = queue().rows().last();
            ASSERT_EQ(row.status, DownloadQueued) << row.fileURL.toStdString() << ": " << row.failure.text();
            queue().resume(row.filePath);
        }
        EXPECT_EQ(outcome(), "whole");
    }

    QByteArray film{1'000'000, 0};
    const QTemporaryDir served;
    const local_server server;
};
