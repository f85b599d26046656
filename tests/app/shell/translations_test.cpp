#include <gtest/gtest.h>

#include <QDirIterator>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>

#include "app/launch/menu_entries.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_encoding.h"

namespace {

QMap<QString, QString> textsOf(const QString& language) {
    QMap<QString, QString> texts;
    const QDir folder(":/translations/" + language);
    for (const QString& name : folder.entryList(QDir::Files)) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::ReadOnly));
        const QJsonDocument document = QJsonDocument::fromJson(file.readAll());
        EXPECT_TRUE(document.isObject()) << language.toStdString() << "/" << name.toStdString();
        const QJsonObject object = document.object();
        for (auto text = object.begin(); text != object.end(); ++text) texts.insert(text.key(), text->toString());
    }
    return texts;
}

QStringList placesIn(const QString& text) {
    QStringList places;
    for (const auto& match : QRegularExpression("%\\d").globalMatch(text)) places.append(match.captured());
    places.sort();
    return places;
}

TEST(TranslationsTest, SayTheSameInEveryLanguage) {
    QMap<QString, QString> all;
    for (const QString& language : languages().mid(1)) all.insert(textsOf(language));
    ASSERT_FALSE(all.isEmpty());
    for (const QString& language : languages().mid(1)) {
        const std::string name = language.toStdString();
        const QMap<QString, QString> texts = textsOf(language);
        QJsonObject missing;  // as a file that only has to be filled in
        for (const QString& text : all.keys())
            if (!texts.contains(text)) missing.insert(text, "");
        EXPECT_TRUE(missing.isEmpty()) << name << " lacks\n" << QJsonDocument(missing).toJson().constData();
        for (auto text = texts.begin(); text != texts.end(); ++text) {
            EXPECT_FALSE(text->isEmpty()) << name << ": " << text.key().toStdString();
            EXPECT_EQ(placesIn(*text), placesIn(text.key())) << name << ": " << text.key().toStdString();
        }
        for (const QString& help : QDir(":/help/en").entryList(QDir::Files))
            EXPECT_TRUE(QFile::exists(":/help/" + language + '/' + help)) << name << ": " << help.toStdString();
    }
}

TEST(TranslationsTest, AreInTheDesktopEntry) {
    QFile file(VESMIRA_TEST_SUPPORT "/../../resources/desktop/org.vesmira.Vesmira.desktop");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QString entry = QString::fromUtf8(file.readAll());
    for (const QString& language : languages().mid(1)) {
        const QString locale = QLocale(language).name();  // such as "zh_TW"; desktops also take "ru" for "ru_RU"
        const QRegularExpression text(QString(R"(\n\w+\[(%1|%2)\]=)").arg(locale, locale.section('_', 0, 0)));
        EXPECT_EQ(entry.count(text), 3) << language.toStdString() << ": GenericName, Comment, Keywords";
    }
}

TEST(TranslationsTest, AreThereForEveryTextInTheCode) {
    const QMap<QString, QString> russian = textsOf("ru");
    // A call whose first argument is a text, perhaps in several pieces.
    const QRegularExpression call(
        R"re((?:localized|add(?:Switch|PasscodeSwitch|Choice|Link|Action|Input|Time))\(\s*((?:"(?:[^"\\]|\\.)*"\s*)+)[,)])re");
    const QRegularExpression seam(R"("\s*")");
    const QRegularExpression oneOf(R"(localized\((\w+)\[[^.\n]*\]\))"), quoted(R"re("([^"]+)")re");
    int texts = 0;
    for (const char* folder : {"app", "platform"}) {
        QDirIterator files(VESMIRA_TEST_SUPPORT "/../../" + QString(folder), {"*.cpp", "*.h"}, QDir::Files,
                           QDirIterator::Subdirectories);
        while (files.hasNext()) {
            QFile file(files.next());
            ASSERT_TRUE(file.open(QIODevice::ReadOnly));
            const QString code = QString::fromUtf8(file.readAll());
            for (const auto& match : call.globalMatch(code)) {
                QString text = match.captured(1).trimmed().replace(seam, "");
                text = text.mid(1, text.size() - 2).replace("\\n", "\n").replace("\\\"", "\"");
                EXPECT_TRUE(russian.contains(text)) << file.fileName().toStdString() << ": " << text.toStdString();
                ++texts;
            }
            for (const auto& match : oneOf.globalMatch(code)) {
                const QRegularExpression list("\\b" + match.captured(1) + R"(\[\w*\] = \{([^}]*)\})");
                for (const auto& text : quoted.globalMatch(list.match(code).captured(1)))
                    EXPECT_TRUE(russian.contains(text.captured(1)))
                        << file.fileName().toStdString() << ": " << text.captured(1).toStdString();
            }
        }
    }
    EXPECT_GT(texts, 100);
    for (int code = 1; *Failure(FailureCode(code)).sentence(); code++)
        EXPECT_TRUE(russian.contains(Failure(FailureCode(code)).sentence())) << Failure(FailureCode(code)).sentence();
    for (const MenuEntry& entry : menuEntries() + QList{convertEntry()})
        EXPECT_TRUE(russian.contains(entry.title)) << entry.title;
}

TEST(TranslationsTest, NameTheScriptOfEveryEncoding) {
    setPreferredLanguage("ru");
    EXPECT_EQ(TextEncodings::shownName("Cyrillic (Windows-1251)"), QString::fromUtf8("Кириллица (Windows-1251)"));
    for (const TextEncoding& encoding : TextEncodings::all()) {
        const QString name = encoding.name;
        EXPECT_EQ(TextEncodings::shownName(name) == name, name.startsWith("Unicode")) << encoding.name;
    }
    setPreferredLanguage("en");
}

TEST(TranslationsTest, EnglishStandsForItself) {
    setPreferredLanguage("zh-Hant");
    EXPECT_EQ(localized("Settings"), QString::fromUtf8("設定"));
    EXPECT_EQ(localized(QString("No such text")), "No such text");
    setPreferredLanguage("fr");
    EXPECT_EQ(preferredLanguage(), "en");
    EXPECT_EQ(localized("Settings"), "Settings");
}

}  // namespace
