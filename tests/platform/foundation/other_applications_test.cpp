#include "platform/foundation/other_applications.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QGuiApplication>
#include <QTemporaryDir>
#include <QTest>

TEST(OtherApplicationsTest, AreOfferedWithoutOurselvesAndGetTheFileAsItIs) {
    const QTemporaryDir data;
    const auto write = [&](const QString& name, const QByteArray& content) {
        QFile file(data.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    };
    QDir(data.path()).mkdir("applications");
    for (const QByteArray id : {"own", "remover"})
        write("applications/" + id + ".desktop",
              "[Desktop Entry]\nType=Application\nName=The " + id + "\nExec=rm %f\n");
    write("applications/mimeinfo.cache", "[MIME Cache]\nvideo/mp4=own.desktop;remover.desktop;\n");
    const QString name = "it's $a; film.mp4";
    write(name, "film");
    qputenv("XDG_DATA_HOME", data.path().toLocal8Bit());
    QGuiApplication::setDesktopFileName("own");

    const QList<OtherApplication> others = otherApplicationsFor(data.filePath(name));
    ASSERT_FALSE(others.isEmpty());
    ASSERT_EQ(others.first().name, "The remover");
    EXPECT_TRUE(openFileIn(others.first(), data.filePath(name)));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(data.filePath(name)); }, 20'000));
    EXPECT_FALSE(openFileIn({"gone.desktop", "Gone"}, data.filePath(name)));
}
