// A playback screen in a window, with the test in the engine's place: it reads the commands and sends the notices.
#pragma once

#include <gtest/gtest.h>

#include <QFile>
#include <sstream>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/playback/engine_bridge.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "app/shell/shared_state.h"
#include "engine/base/load_record.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/animation.h"
#include "platform/ui/screens/app_window.h"
#include "tests/support/touch.h"

class PlayerTestScreen : public testing::Test {
  protected:
    // A waiting command as one would type it. Its load record stays in `load`.
    std::string command() {
        const std::optional<mp_cmd_t> cmd = mp_input_get_cmd({});
        if (!cmd) return {};
        if (cmd->load) load = cmd->load;
        std::ostringstream text;
        if (cmd->pausing == PAUSING_KEEP) text << "pausing_keep ";
        if (cmd->pausing == PAUSING_KEEP_FORCE) text << "pausing_keep_force ";
        text << cmd->name;
        for (const mp_cmd_arg_t& argument : cmd->args)
            std::visit([&](const auto& value) { text << ' ' << value; }, argument);
        return text.str();
    }
    std::vector<std::string> commands() {
        std::vector<std::string> all;
        for (std::string one = command(); !one.empty(); one = command()) all.push_back(one);
        return all;
    }

    // The command for the next item, once the disk has said what is known of it. From now on the engine has that one.
    std::string opened() {
        std::string sent;
        EXPECT_TRUE(touch::waitFor([&] { return (sent = command()).starts_with("load"); }));
        engine_load = load->serial;
        allow_engine_waits();  // as the engine does with each load
        return sent;
    }

    void SetUp() override {
        TouchRouter::instance().forgetTaps();  // on the last test's
        static SharedState& app = *new SharedState;
        delegate = &app;
        animation::setEnabled(false);
        for (const char* file : {".Playing.plist", ".RecentPlayed.plist", ".NewMergedSettings.plist"})
            QFile::remove(LibraryFiles::storeFile(file));
        SettingsStore::file().setMap({{"HardwareDecoding", "0"}});
        engine_length = 0;
        engine_position = 0;
        engine_has_only_sound = false;
        window.resize(1024, 768);
        window.setRoot(new ViewController);
        window.show();
        commands();
    }
    void TearDown() override {
        if (delegate->playbackScreen()) delegate->playbackScreen()->closeScreen();
        touch::settle();
        commands();
    }

    static QString film(const QString& name) {
        const QString path = LibraryFiles::libraryFolder() + '/' + name;
        QFile file(path);
        if (file.open(QIODevice::WriteOnly)) file.write("not read here");
        return path;
    }

    // Opens films and takes the load command of the first one.
    PlaybackViewController* open(const QStringList& names, int index = 0) {
        QStringList playlist;
        for (const QString& name : names) playlist << (name.contains("://") ? name : film(name));
        screen = PlaybackViewController::play({.playlist = playlist, .index = index});
        opened();
        touch::settle();
        return screen;
    }

    void notify(player_notice notice, const Failure& failure = {}) {
        tell_player(notice, engine_load, failure);
        touch::settle();
    }
    // The engine has the film, of this length, and begins.
    void loaded(double length = 3600) {
        engine_length = length;
        notify(player_notice::MovieLoadedDone);
        commands();
    }
    void playedTo(double seconds) {
        engine_position = seconds;
        engine_seeks = 0;
        position_moved();
        touch::settle();
    }

    SharedState* delegate = nullptr;
    AppWindow window;
    QPointer<PlaybackViewController> screen;
    std::shared_ptr<const load_record_t> load;
};
