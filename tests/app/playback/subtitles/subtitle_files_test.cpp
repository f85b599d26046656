// Subtitle files beside films and on servers, in every encoding.
#include "app/playback/subtitles/subtitle_files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "app/playback/engine_bridge.h"
#include "app/playback/subtitles/remote_subtitle.h"
#include "engine/control/engine.h"
#include "platform/foundation/text_encoding.h"
#include "tests/support/local_server.h"

namespace {

QString write(const QString& path, const QByteArray& bytes = "not read here") {
    QDir().mkpath(path.section('/', 0, -2));
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(bytes);
    return path;
}

QString read(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// A sentence that needs the letters of an encoding, by the beginning of its name.
QString sentenceFor(const QString& encoding) {
    static const std::pair<const char*, const char*> sentences[] = {
        {"Arabic", "أين المفتاح؟ كنت أنتظر هنا طوال الليل"},
        {"Baltic", "Kur ir atslēga? Ąžuolas žydi, ģimene gaida"},
        {"Celtic", "Ble mae'r allwedd? Tŷ bach, dŵr oer"},
        {"Central Europe", "Gdzie jest klucz? Zażółć gęślą jaźń"},
        {"Chinese Simplified", "钥匙在哪里？我整夜都在这里等你"},
        {"Chinese Traditional", "鑰匙在哪裡？我整夜都在這裡等你"},
        {"Cyrillic", "Где ключ? Я ждал тебя здесь всю ночь"},
        {"Greek", "Πού είναι το κλειδί; Σε περίμενα όλη νύχτα"},
        {"Hebrew", "איפה המפתח? חיכיתי לך כאן כל הלילה"},
        {"Japanese", "鍵はどこですか？一晩中ここで待っていました"},
        {"Korean", "열쇠는 어디 있어요? 밤새 여기서 기다렸어요"},
        {"South Europe", "Fejn hi ċ-ċavetta? Ġejt hawn għalxejn"},
        {"Thai", "กุญแจอยู่ที่ไหน ฉันรออยู่ที่นี่ทั้งคืน"},
        {"Turkish", "Anahtar nerede? Işık söndü, şimdi gidiyorum"},
        {"Vietnamese", "Khóa ở dâu? Tôi chờ ở dây cả dêm"},
        {"Western Europe", "Où est la clé? Größe und Señor"},
    };
    for (const auto& [name, sentence] : sentences)
        if (encoding.startsWith(name)) return QString::fromUtf8(sentence);
    return "Ключ 鍵 clé";
}

}  // namespace

TEST(SubtitleFiles, AreReadInTheEncodingThatTheUserChooses) {
    const QTemporaryDir folder;
    QStringList unknown;
    for (const TextEncoding& encoding : TextEncodings::all()) {
        const QString text = "1\n00:00:01,000 --> 00:00:02,000\n" + sentenceFor(encoding.name) + '\n';
        const auto bytes = TextEncodings::encode(text, encoding.charset);
        if (!bytes || *bytes == text.toUtf8()) {
            unknown << encoding.name;
            continue;
        }
        const QString file = write(folder.filePath("a film.srt"), *bytes);
        const Utf8Subtitle copy = subtitleAsUtf8(file, encoding.name, "Greek (Mac)");
        EXPECT_EQ(read(copy.path), text) << encoding.name;
        EXPECT_EQ(copy.encoding, encoding.name);
        EXPECT_TRUE(copy.path.endsWith("/a film.srt"));
    }
    // UTF-8 is its own copy. The others have no converter on this system.
    EXPECT_EQ(unknown.join(", ").toStdString(),
              "Unicode (UTF-8), Arabic (Mac), Celtic (Mac), Hebrew (Mac), Vietnamese (Mac)");
}

TEST(SubtitleFiles, TellTheirEncodingMostly) {
    const QTemporaryDir folder;
    const auto found = [&](const char* encoding, const QString& preferred) {
        QString text;
        for (int i = 0; i < 5; i++) text += "[10][20]" + sentenceFor(encoding) + '\n';
        const TextEncoding* wanted = TextEncodings::named(encoding);
        const QString file = write(folder.filePath("film.txt"), *TextEncodings::encode(text, wanted->charset));
        const Utf8Subtitle copy = subtitleAsUtf8(file, "0", preferred);
        EXPECT_EQ(read(copy.path), text) << encoding;
        return copy.encoding;
    };
    for (const char* encoding : {"Cyrillic (Windows-1251)", "Korean (EUC)", "Chinese Traditional (Big5)",
                                 "Japanese (Shift-JIS)", "Greek (Windows-1253)", "Unicode (UTF-16LE)"})
        found(encoding, "Auto Detect");
    EXPECT_EQ(found("Cyrillic (Windows-1251)", "Cyrillic (Windows-1251)"), "Cyrillic (Windows-1251)");
    EXPECT_EQ(found("Unicode (UTF-8)", "Cyrillic (Windows-1251)"), "Unicode (UTF-8)") << "plainly";
    EXPECT_TRUE(subtitleAsUtf8("/nowhere.srt", "", "").path.isEmpty());
}

TEST(SubtitleFiles, MayBePictures) {
    const QTemporaryDir folder;
    write(folder.filePath("Film.one.idx"));
    EXPECT_TRUE(isVobSub(write(folder.filePath("Film.one.sub"))));
    EXPECT_FALSE(isVobSub(write(folder.filePath("Film.sub")))) << "a text";
}

TEST(RemoteSubtitles, AreLookedForWhereTheFilmIs) {
    using List = QStringList;
    EXPECT_EQ(guessedSubtitles("http://host/film.mkv?key=a.b"),
              (List{"http://host/film.srt?key=a.b", "http://host/film.smi?key=a.b", "http://host/film.ass?key=a.b",
                    "http://host/film.ssa?key=a.b"}));
    for (const char* film : {"http://host.example", "http://host.example/live", "http://host/live/me/word/1.ts",
                             "rtsp://host/film.mkv", "/film.mkv"})
        EXPECT_EQ(guessedSubtitles(film), List()) << film;
    EXPECT_EQ(guessedSubtitles("http://host/films/12.ts").size(), 4) << "no channel";
}

TEST(RemoteSubtitles, AreFoundInTheFolderOfTheFilm) {
    const QTemporaryDir folder;
    for (const char* name :
         {"Film #1.mkv", "Film #1 II.mkv", "Film #1.en.srt", "Film #1 - Deutsch.ass", "Film #1 II.srt"})
        write(folder.filePath(QString("My films/") + name));
    abort_engine_waits();  // as while the system player plays
    const auto cancel = std::make_shared<cancel_token>();
    for (const std::string kind : {"ftp", "smb", "http"}) {
        if (kind == "smb" && geteuid() != 0) continue;  // smbd starts for root only
        const local_server server(kind, folder.path().toStdString());
        const QString root = QString::fromStdString(server.url(kind == "smb" ? "open/" : ""));
        for (const char* film : {"My films/Film #1.mkv", "My%20films/Film%20%231.mkv"}) {
            const auto found = subtitlesOnServer(root + film, cancel).value_or(QList<FilmSubtitle>());
            EXPECT_EQ(found.size(), kind == "http" ? 0 : 2) << kind << film;
            for (const FilmSubtitle& one : found)
                EXPECT_EQ(read(fetchSubtitle({one.file}, cancel)), "not read here") << one.file.toStdString();
        }
        EXPECT_FALSE(subtitlesOnServer(root + "Nowhere/Film.mkv", cancel)) << kind;
    }
    allow_engine_waits();
}

TEST(RemoteSubtitles, AreFetchedFromServers) {
    const QTemporaryDir folder;
    write(folder.filePath("film.smi"), "<SAMI>");
    write(folder.filePath("film.srt"), "<!DOCTYPE html><p>Please log in");
    write(folder.filePath("other/film.smi"), "others");
    write(folder.filePath("pictures.sub"), QByteArray("\0\0\1\xBA", 4));
    write(folder.filePath("pictures.idx"), "# times");
    abort_engine_waits();  // as while the system player plays
    for (const std::string kind : {"http", "ftp", "smb"}) {
        if (kind == "smb" && geteuid() != 0) continue;                   // smbd starts for root only
        if (kind != "http") QFile::remove(folder.filePath("film.srt"));  // only web servers answer with a page
        const local_server server(kind, folder.path().toStdString());
        ASSERT_TRUE(server.port()) << kind;
        const auto cancel = std::make_shared<cancel_token>();
        const auto fetch = [&](const std::string& film) {
            const std::string address = server.url((kind == "smb" ? "open/" : "") + film);
            return fetchSubtitle(guessedSubtitles(QString::fromStdString(address)), cancel);
        };
        const QString copy = fetch("film.mkv");
        EXPECT_TRUE(copy.endsWith("/film.smi"));
        EXPECT_EQ(read(copy), "<SAMI>");
        EXPECT_EQ(read(fetch("other/film.mkv")), "others");
        EXPECT_FALSE(QFile::exists(copy)) << "only the newest is kept";
        EXPECT_EQ(fetch("missing.mkv"), "");
        const std::string pictures = server.url((kind == "smb" ? "open/" : "") + std::string("pictures.sub"));
        const QString set = fetchSubtitle({QString::fromStdString(pictures)}, cancel);
        EXPECT_TRUE(isVobSub(set)) << set.toStdString();
        EXPECT_EQ(read(set.chopped(3) + "idx"), "# times");
        if (kind == "ftp") {
            const QString host = "127.0.0.1:" + QString::number(server.port());
            EngineBridge::setLogin({"ftp", host, "anna", "geheim"});  // as for a film from a playlist
            EXPECT_TRUE(fetchSubtitle({"ftp://anna@" + host + "/film.smi"}).endsWith("/film.smi"));
            EngineBridge::setLogin({});
        }
        cancel->cancel();
        EXPECT_EQ(fetch("film.mkv"), "") << "the film has ended";
    }
    allow_engine_waits();
}
