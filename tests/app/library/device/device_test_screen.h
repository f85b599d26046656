// The application on a device whose folders for music, videos and pictures are empty, and the test's own.
#pragma once

#include <QThreadPool>

#include "app/playback/play_order.h"
#include "platform/foundation/paths.h"
#include "platform/ui/layers/alert.h"
#include "tests/app/library/library_test_screen.h"

class DeviceTestScreen : public LibraryTestScreen {
  protected:
    void SetUp() override {
        finishWork();
        LibraryTestScreen::SetUp();
        uiState().setValue(PlayOrder::modeKey, "Repeat One");  // the next song would soon follow a short one
        for (const QString& folder : {music, movies, pictures}) {
            ASSERT_TRUE(folder.startsWith(qEnvironmentVariable("VESMIRA_HOME") + '/'));
            QDir(folder).removeRecursively();
            QDir().mkpath(folder);
        }
    }

    static QString sample(const QString& name) { return VESMIRA_MEDIA "/device/" + name; }
    static void put(const QString& name, const QString& path) {
        QDir().mkpath(QFileInfo(path).path());
        QFile::remove(path);
        ASSERT_TRUE(QFile::copy(sample(name), path));
    }
    static void finishWork() {
        QThreadPool::globalInstance()->waitForDone();
        touch::settle();
    }
    static bool isRed(const QColor& color) { return color.red() > 200 && color.green() < 60 && color.blue() < 60; }
    // Closes the alert that has this button.
    static bool answer(const QString& button) {
        Button* found = touch::button(app->window(), button);
        if (found) touch::tap(found);
        return found;
    }

    const QString music = Paths::music(), movies = Paths::movies(), pictures = Paths::pictures();
};
