#include "platform/net/file_server.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "tests/support/program.h"

namespace {

class FileServerTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
        file.write("0123456789");
    }
    std::string fetch(const QStringList& options, const QString& ending = {}) {
        const QString url = server.url(QHostAddress::LocalHost).toString(QUrl::FullyEncoded) + ending;
        return curl(options + QStringList{"-w", "|%{http_code}|%header{content-range}", url}).output.toStdString();
    }

    QTemporaryDir folder;
    QFile file{folder.filePath("Фильм #1 100%41?.mp4")};
    FileServer server{file.fileName(), "video/mp4"};
};

TEST_F(FileServerTest, SendsTheRangesAskedFor) {
    const std::pair<const char*, const char*> cases[] = {
        {"2-4", "234|206|bytes 2-4/10"},
        {"7-", "789|206|bytes 7-9/10"},
        {"-2", "89|206|bytes 8-9/10"},
        {"8-99", "89|206|bytes 8-9/10"},
        {"-99", "0123456789|206|bytes 0-9/10"},
        {"10-", "|416|bytes */10"},
        {"4-2", "0123456789|200|"},
        {"x", "0123456789|200|"},
    };
    for (const auto& [range, answer] : cases) EXPECT_EQ(fetch({"-H", QString("Range: bytes=") + range}), answer);
    EXPECT_EQ(fetch({"-r", "2-4", "-H", "If-Range: \"older\""}), "0123456789|200|");

    const std::string two = fetch({"-r", "1-2,8-"});
    for (const char* piece : {"bytes 1-2/10\r\n\r\n12\r\n--", "bytes 8-9/10\r\n\r\n89\r\n--", "--\r\n|206|"})
        EXPECT_NE(two.find(piece), two.npos) << two;

    ASSERT_TRUE(file.seek(5'000'000'000) && file.write("far") == 3);
    EXPECT_EQ(fetch({"-r", "5000000001-"}), "ar|206|bytes 5000000001-5000000002/5000000003");
}

TEST_F(FileServerTest, ServesNothingElse) {
    ASSERT_TRUE(file.copy(folder.filePath("other")));
    for (const char* ending : {"/../other", "%00", "/"}) EXPECT_EQ(fetch({}, ending), "|404|") << ending;
    EXPECT_EQ(fetch({"-X", "DELETE"}), "|405|");
}

TEST_F(FileServerTest, ServesNobodyElse) {
    const FileServer picky(file.fileName(), "video/mp4", 0,
                           [](const QHostAddress& peer) { return peer == QHostAddress("127.0.0.2"); });
    const QString url = picky.url(QHostAddress::LocalHost).toString(QUrl::FullyEncoded);
    EXPECT_EQ(curl({"--interface", "127.0.0.2", url}).output, "0123456789");
    EXPECT_EQ(curl({"-w", "%{http_code}", url}).output, "404");
}

}  // namespace
