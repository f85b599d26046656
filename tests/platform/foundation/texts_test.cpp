#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "platform/foundation/credentials.h"
#include "platform/foundation/passcode.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/text_encoding.h"

namespace {

TEST(TextEncodingTest, KnowsItsTable) {
    EXPECT_EQ(TextEncodings::all().size(), 61u);
    EXPECT_EQ(TextEncodings::named("Unicode (UTF-8)")->number, 0x08000100u);
    EXPECT_EQ(TextEncodings::named("Western Europe (Mac)")->number, 0u);
    EXPECT_STREQ(TextEncodings::numbered(0x0632)->name, "Chinese Simplified (GB18030)");
    EXPECT_EQ(TextEncodings::named("unicode (utf-8)"), nullptr);
    EXPECT_EQ(TextEncodings::numbered(99), nullptr);
    EXPECT_STREQ(TextEncodings::ofCharset("WINDOWS-1251")->name, "Cyrillic (Windows-1251)");
    EXPECT_STREQ(TextEncodings::ofCharset("UHC")->name, "Korean (Windows-949)");
    EXPECT_EQ(TextEncodings::ofCharset("ASCII"), &TextEncodings::utf8());
}

TEST(TextEncodingTest, ConvertsBothWays) {
    const struct {
        const char* name;
        const char* text;
        QByteArray bytes;
    } cases[] = {
        {"Cyrillic (Windows-1251)", "Привет", "\xCF\xF0\xE8\xE2\xE5\xF2"},
        {"Greek (Mac)", "αβ", "\xE1\xE2"},
        {"Japanese (Shift-JIS)", "映画", "\x89\x66\x89\xE6"},
        {"Chinese Traditional (Big5)", "電影", "\xB9\x71\xBC\x76"},
        {"Unicode (UTF-16LE)", "ab", QByteArray("a\0b\0", 4)},
        {"Western Europe (Mac)", "é", "\x8E"},
    };
    for (const auto& [name, text, bytes] : cases) {
        const char* charset = TextEncodings::named(name)->charset;
        EXPECT_EQ(TextEncodings::decode(bytes, charset), QString::fromUtf8(text)) << name;
        EXPECT_EQ(TextEncodings::encode(QString::fromUtf8(text), charset), bytes) << name;
    }
    EXPECT_EQ(TextEncodings::decode(QByteArray("\xFF\xFE"
                                               "a\0",
                                               4),
                                    "UTF-16"),
              "a");
}

TEST(TextEncodingTest, RefusesWhatIsNotValid) {
    EXPECT_FALSE(TextEncodings::decode("caf\xE9", "UTF-8"));
    EXPECT_FALSE(TextEncodings::decode("\xD0", "UTF-8")) << "a character cut in two";
    EXPECT_EQ(TextEncodings::decodeLeniently("caf\xE9 noir", "UTF-8"), "caf noir");
    EXPECT_EQ(TextEncodings::decodeLeniently(QByteArray("a\0\x3D\xD8\x62\0", 6), "UTF-16LE"), "ab");
    EXPECT_FALSE(TextEncodings::encode(QString::fromUtf8("映"), "windows-1251"));

    QTemporaryDir folder;
    QFile file(folder.filePath("a.srt"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(
        "\xEF\xBB\xBF"
        "Hello");
    file.close();
    EXPECT_EQ(TextEncodings::readFile(file.fileName(), "UTF-8"), "Hello");
    EXPECT_FALSE(TextEncodings::readFile(file.fileName(), "UTF-8", 4));
    EXPECT_FALSE(TextEncodings::readFile(folder.path(), "UTF-8"));
}

TEST(PasscodeTest, KeepsNoPasscodeInTheClear) {
    // A blank can't turn up in a hash by chance, as four digits do now and then.
    EXPECT_FALSE(Passcode::hashed("open it").contains("open it"));
    const QString stored = Passcode::hashed("1234");
    EXPECT_NE(stored, Passcode::hashed("1234"));
    EXPECT_TRUE(Passcode::check("1234", stored).matches);
    EXPECT_FALSE(Passcode::check("1234", stored).outdated);
    EXPECT_FALSE(Passcode::check("12345", stored).matches);

    EXPECT_TRUE(Passcode::check("1234", "1234").outdated) << "an old store";
    EXPECT_FALSE(Passcode::check("123", "1234").matches);
    EXPECT_FALSE(Passcode::check("", "").matches);
    EXPECT_FALSE(Passcode::check(stored, stored).matches) << "the hash itself opens nothing";
}

// Without a desktop that keeps them, as here.
TEST(CredentialsTest, LiveForTheSession) {
    qunsetenv("DBUS_SESSION_BUS_ADDRESS");
    qputenv("XDG_RUNTIME_DIR", "/nowhere");
    const Credentials::Account anna{"smb", "nas", "anna"}, ben{"smb", "nas", "ben"};
    EXPECT_FALSE(Credentials::areKept());
    Credentials::setPassword(anna, "one");
    Credentials::setPassword(anna, "two");
    EXPECT_EQ(Credentials::password(anna), "two");
    EXPECT_FALSE(Credentials::password(ben));
    Credentials::remove(anna);
    EXPECT_FALSE(Credentials::password(anna));
}

TEST(PathsTest, KnowsLocalFiles) {
    EXPECT_TRUE(Paths::isLocal("/home/a.mkv"));
    EXPECT_TRUE(Paths::isLocal("file:///home/a.mkv"));
    EXPECT_FALSE(Paths::isLocal("http://host/a.mkv"));
    EXPECT_FALSE(Paths::isLocal("a.mkv"));
    EXPECT_EQ(Paths::fromUrl("file://localhost/a%20b.mkv"), "/a b.mkv");
    EXPECT_EQ(Paths::fromUrl("/a%20b.mkv"), "/a%20b.mkv");
}

}  // namespace
