// Screens and everything else that needs Qt's application object are tested from here.
#include <gtest/gtest.h>

#include <QApplication>
#include <QTemporaryDir>
#include <clocale>

int main(int argc, char** argv) {
    const QTemporaryDir home;  // a fresh device for each run; nobody's own files are touched
    qputenv("VESMIRA_HOME", home.path().toLocal8Bit());
    qputenv("XDG_CACHE_HOME", home.filePath("caches").toLocal8Bit());
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
