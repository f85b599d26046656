#include "platform/media/library/media_probe.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "platform/foundation/text_encoding.h"

namespace {

TEST(MediaProbe, ReadsTagsOfOldFilesWithTheirAccents) {
    const QTemporaryDir folder;
    for (const auto& [title, shown] : {std::pair{"Caf\xE9", "Café"},
                                       {"Café", "Café"},
                                       {"Кафе", "Кафе"},
                                       {"Zo\xE9", "Zoé"},
                                       {"M\xF8", "Mø"},
                                       {"Na\xEFve", "Naïve"}}) {
        const QString path = folder.filePath("song.mp3");
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        for (int frame = 0; frame < 20; frame++) file.write(QByteArray("\xFF\xFB\x90\x64").leftJustified(417, '\0'));
        file.write(QByteArray("TAG").append(title).leftJustified(128, '\0'));
        file.close();
        EXPECT_EQ(MediaProbe(path).tag("title").toStdString(), shown);
    }
}

TEST(MediaProbe, ReadsTheLongTitleInFrontOfTheShortOldOne) {
    const QTemporaryDir folder;
    const QByteArray title = "Symphony No. 9 in D minor, Op. 125";
    const auto number = [](qsizetype value) { return QByteArray(1, char(value)) + QByteArray(3, '\0'); };
    const QByteArray items = number(title.size()) + number(0) + QByteArray("Title", 6) + title;
    QFile file(folder.filePath("song.mp3"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    for (int frame = 0; frame < 20; frame++) file.write(QByteArray("\xFF\xFB\x90\x64").leftJustified(417, '\0'));
    file.write(items + "APETAGEX" + number(0) + number(items.size() + 32) + number(1) + QByteArray(12, '\0'));
    file.write(("TAG" + title.first(30)).leftJustified(128, '\0'));
    file.close();
    EXPECT_EQ(MediaProbe(file.fileName()).tag("title"), title);
}

// What ID3 calls Latin-1 is what its writer's computer used.
TEST(MediaProbe, ReadsTheTagsOfOneFileInOneEncoding) {
    const struct {
        const char* charset;
        QString title, artist;
        const char* dates = "C";  // as at home, whatever the desktop's language
    } songs[] = {
        {"WINDOWS-1251", "Я", "Земфира"},
        {"GB18030", "红豆", "Faye Wong"},
        {"CP932", "花", "宇多田ヒカル"},
        {"WINDOWS-1252", "Zoé", "Zoé"},
        {"WINDOWS-1252", "Mø", "Mø"},
        {"WINDOWS-1252", "Øer i regn", "Peter Belli"},
        {"WINDOWS-1252", "Brûle", "Soprano", "pl_PL.UTF-8"},
        {"WINDOWS-1252", "Une nuit d'août", "Michel Sardou"},
        {"WINDOWS-1252", "Concerto pour flûte", "La Flûte enchantée"},
        {"WINDOWS-1254", "Aşk", "Hande Yener"},
        {"WINDOWS-1250", "Jaki kolor wybrać chcesz", "Czesław Niemen"},
        {"WINDOWS-1250", "Małgośka", "Maryla Rodowicz", "pl_PL.UTF-8"},
        {"WINDOWS-1252", "Osmý den", "Olympic", "cs_CZ.UTF-8"},
        {"WINDOWS-1252", "Tình yêu", "Thanh Lam"},
        {"CP949", "안녕", "폴킴", "ko_KR.UTF-8"},
    };
    const auto frame = [](const char* name, const QByteArray& text) {
        return name + QByteArray("\0\0\0", 3) + char(text.size() + 1) + QByteArray("\0\0\0", 3) + text;
    };
    const QTemporaryDir folder;
    for (const auto& [charset, title, artist, dates] : songs) {
        qputenv("LC_TIME", dates);
        const QByteArray frames = frame("TIT2", *TextEncodings::encode(title, charset)) +
                                  frame("TPE1", *TextEncodings::encode(artist, charset));
        QFile file(folder.filePath("song.mp3"));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(QByteArray("ID3\3\0\0\0\0\0", 9) + char(frames.size()) + frames);
        for (int i = 0; i < 20; i++) file.write(QByteArray("\xFF\xFB\x90\x64").leftJustified(417, '\0'));
        file.close();
        const MediaProbe probe(file.fileName());
        EXPECT_EQ(probe.tag("title").toStdString(), title.toStdString());
        EXPECT_EQ(probe.tag("artist").toStdString(), artist.toStdString());
    }
}

}  // namespace
