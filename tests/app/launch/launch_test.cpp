// A real start, of which there is one in a process.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QDir>
#include <QProcess>
#include <QTcpServer>
#include <QThreadPool>

#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "app/data/ui_state.h"
#include "app/launch/application.h"
#include "app/launch/single_instance.h"
#include "app/library/library_folder_view_controller.h"
#include "app/library/photos/photo_view_controller.h"
#include "app/network/web/play_address.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/menu_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "platform/foundation/rotation_lock.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/program.h"
#include "tests/support/session_bus.h"
#include "tests/support/touch.h"

namespace {

const SessionBus bus;

// A locked keyring that asks its user for the passcode, and gets no answer.
class LockedKeyring : public QDBusVirtualObject {
  public:
    LockedKeyring() {
        QDBusConnection bus = QDBusConnection::sessionBus();
        bus.registerVirtualObject("/org/freedesktop/secrets", this, QDBusConnection::SubPath);
        bus.registerService("org.freedesktop.secrets");
    }
    ~LockedKeyring() override { QDBusConnection::sessionBus().unregisterService("org.freedesktop.secrets"); }

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        const QDBusObjectPath path("/org/freedesktop/secrets/it");
        const QVariant one = QVariant::fromValue(path), none = QVariant::fromValue(QList<QDBusObjectPath>());
        const QMap<QString, QVariantList> answers{
            {"OpenSession", {QVariant::fromValue(QDBusVariant(QString())), one}},
            {"SearchItems", {none, QVariant::fromValue(QList{path})}},
            {"Unlock", {none, one}},
        };
        calls.append(call.member());
        return bus.send(call.createReply(answers.value(call.member())));
    }

    QStringList calls;
};

// An X server in the place of a desktop.
struct Desktop {
    Desktop() {
        server.start("Xvfb", {"-displayfd", "1", "-noreset"});
        if (!server.waitForStarted() || !touch::waitFor([&] { return server.canReadLine(); })) return;
        name = ':' + server.readLine().trimmed();
    }

    QProcess server;
    QString name;  // empty without one
};

// Waits for `isStuck` once it plays this.
bool leavesWhilePlaying(const QString& address, const std::function<bool()>& isStuck) {
    QProcess vesmira;
    vesmira.start(QCoreApplication::applicationDirPath() + "/vesmira", {address});
    EXPECT_TRUE(touch::waitFor(isStuck));
    vesmira.terminate();
    return touch::waitFor([&] { return vesmira.state() == QProcess::NotRunning; });
}

// The first one, since background work answers no other application of the same process.
TEST(LaunchTest, LockedFoldersStayLockedToWhatComesFromOutside) {
    Passcodes::set(PasscodeOf::folders, "1234");
    const QString folder = LibraryFiles::storeFile("Locked"), film = folder + "/film.mkv";
    Passcodes::setLocked(folder, true);
    Application delegate;
    delegate.launch({film});
    const auto isAsked = [&] {
        const bool asked = touch::waitFor([&] { return delegate.rootController()->presented(); }) &&
                           qobject_cast<PasscodeGateViewController*>(delegate.rootController()->presented()) &&
                           !delegate.playbackScreen();
        delegate.rootController()->dismiss();
        return asked;
    };
    EXPECT_TRUE(isAsked());
    delegate.open({"http://127.0.0.1:1/a.mkv", "file://" + folder + "/../Locked/%66ilm.mkv"});
    EXPECT_TRUE(isAsked());
    const QString link = LibraryFiles::storeFile("link.mkv");
    QDir().mkpath(folder);
    EXPECT_TRUE(QFile(film).open(QIODevice::WriteOnly) && QFile::link(film, link));
    for (const QString& address : {film, "FILE://localhost" + film, QDir::current().relativeFilePath(film), link}) {
        playAddress(address);
        EXPECT_TRUE(isAsked()) << address.toStdString();
    }
    delegate.rootController()->menuViewController()->open("Wi-Fi");
    EXPECT_TRUE(isAsked()) << "it shows all folders to whoever is near";
    Passcodes::set(PasscodeOf::folders, {});
}

TEST(LaunchTest, NothingIsSeenOrPlayedBeforeThePasscode) {
    ASSERT_TRUE(Passcodes::set(PasscodeOf::application, "1234"));
    Application delegate;
    delegate.launch({LibraryFiles::storeFile("film.mkv")});
    RootViewController* root = delegate.rootController();
    ASSERT_TRUE(root->presented());
    EXPECT_FALSE(root->isVisible());
    delegate.open({});  // somebody taps our icon again
    touch::key(delegate.window(), Qt::Key_Escape);
    EXPECT_TRUE(root->presented());
    EXPECT_FALSE(delegate.playbackScreen());

    auto* field = root->presented()->view()->findChild<TextField*>();
    EXPECT_TRUE(touch::waitFor([&] { return field->isEditing(); }));
    field->endEditing();
    touch::key(delegate.window(), Qt::Key_Tab);
    EXPECT_FALSE(root->view()->isAncestorOf(delegate.window()->focusWidget())) << "it lies behind the lock";
    field->setText("1234");
    emit field->returned();
    EXPECT_TRUE(touch::waitFor([&] { return delegate.playbackScreen(); })) << "the film waited";

    // As written, and as browsers pass it on.
    for (const char* link : {"vesmira://http://127.0.0.1:1/a.mkv", "Vesmiralite://http//127.0.0.1:1/a.mkv"}) {
        delegate.open({link});
        EXPECT_TRUE(touch::waitFor([&] { return delegate.playbackScreen()->url() == "http://127.0.0.1:1/a.mkv"; }));
    }
    for (const QString place : {"file:///", "/", "", "127.0.0.1:1/"}) {  // pages name servers, not our files
        delegate.open({"vesmira://" + place + "b.mkv"});
        EXPECT_TRUE(touch::waitFor([&] { return delegate.playbackScreen()->url() == "http://" + place + "b.mkv"; }));
    }
    Passcodes::set(PasscodeOf::application, {});

    // What is no film opens where one looks at it, and an old message isn't in the way.
    const QString folder = LibraryFiles::libraryFolder();
    ASSERT_TRUE(QDir(folder).mkpath("Series/One"));
    const QPointer<Alert> message = new Alert({}, "That film is damaged", {"OK"});
    message->show();
    delegate.open({folder + "/Series/One/"});
    EXPECT_TRUE(touch::waitFor([&] {
        const auto* list = qobject_cast<LibraryFolderViewController*>(root->panesController()->panes().last()->top());
        return list && list->currentDir() == folder + "/Series/One";
    }));
    EXPECT_FALSE(message && message->isVisible());
    EXPECT_TRUE(touch::waitFor([&] { return !delegate.isPlaybackInFront; }));
    delegate.open({"file://" + folder + "/a%20photo.jpg"});
    const NavigationController* viewer = nullptr;
    ASSERT_TRUE(touch::waitFor([&] { return (viewer = qobject_cast<NavigationController*>(root->presented())); }));
    EXPECT_TRUE(qobject_cast<PhotoViewController*>(viewer->top()));
}

// As after a film that was ended by force.
TEST(LaunchTest, GivesBackTheRotationThatItHasLocked) {
    const QString folder = LibraryFiles::libraryFolder(), state = folder + "/rotation";
    const auto write = [](const QString& path, const QString& text) {
        QFile file(path);
        return file.open(QIODevice::WriteOnly) && file.write(text.toUtf8()) > 0 &&
               file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    };
    const auto becomes = [&](const char* expected) {
        return touch::waitFor([&] {
            QFile file(state);
            return file.open(QIODevice::ReadOnly) && file.readAll().trimmed() == expected;
        });
    };
    const QString desktop = "#!/bin/sh\ncase $1 in set) echo $4 >'%1';; get) cat '%1'; esac\n";
    ASSERT_TRUE(write(folder + "/gsettings", desktop.arg(state)) && write(state, "false"));
    const QByteArray paths = qgetenv("PATH");
    qputenv("PATH", folder.toUtf8() + ':' + paths);

    setRotationLocked(true, uiState());
    EXPECT_TRUE(becomes("true"));
    {
        Application delegate;
        delegate.launch();
        EXPECT_TRUE(becomes("false"));
    }
    ASSERT_TRUE(QThreadPool::globalInstance()->waitForDone() && write(state, "true")) << "by its user";
    for (const bool locked : {true, false}) {
        setRotationLocked(locked, uiState());
        QThreadPool::globalInstance()->waitForDone();
    }
    EXPECT_TRUE(becomes("true"));
    qputenv("PATH", paths);
}

TEST(LaunchTest, ASecondStartHandsItsFilesToTheFirst) {
    const Desktop desktop;
    if (!bus.pid || desktop.name.isEmpty()) GTEST_SKIP() << "no dbus-daemon or Xvfb";
    xcb_connection_t* listener = xcb_connect(qPrintable(desktop.name), nullptr);
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(listener)).data->root;
    const uint32_t messages = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(listener, root, XCB_CW_EVENT_MASK, &messages);
    xcb_flush(listener);

    const QString folder = LibraryFiles::libraryFolder();
    qunsetenv("VESMIRA_HOME");  // with a library of its own, each start stands alone
    Application delegate;
    ASSERT_FALSE(SingleInstance::handOver({}, delegate));
    delegate.launch();
    const auto startAgain = [&](const QStringList& words) {
        const QString program = QCoreApplication::applicationDirPath() + "/vesmira";
        return runProgram("env", QStringList{"-C", folder, "HOME=" + folder, "QT_QPA_PLATFORM=xcb",
                                             "DISPLAY=" + desktop.name, "DESKTOP_STARTUP_ID=tapped", program} +
                                     words);
    };

    delegate.window()->showMinimized();
    const Ran second = startAgain({});
    EXPECT_EQ(second.code, 0);
    EXPECT_TRUE(second.complaints.contains("Another build of Vesmira is open")) << second.complaints.toStdString();
    EXPECT_FALSE(delegate.window()->isMinimized());
    EXPECT_EQ(qEnvironmentVariable("XDG_ACTIVATION_TOKEN"), "tapped") << "or desktops leave us behind the others";
    const xcb_generic_event_t* event = nullptr;
    ASSERT_TRUE(touch::waitFor([&] { return (event = xcb_poll_for_event(listener)); })) << "the pointer looks busy";
    const auto* message = reinterpret_cast<const xcb_client_message_event_t*>(event);
    EXPECT_STREQ(reinterpret_cast<const char*>(message->data.data8), "remove: ID=tapped");
    EXPECT_FALSE(delegate.playbackScreen());

    QTcpServer silent;  // so that the player waits
    silent.listen(QHostAddress::LocalHost);
    const QString address = QString("http://127.0.0.1:%1/a.mkv").arg(silent.serverPort());
    EXPECT_EQ(startAgain({address, "50% off #1.mkv", "50% off #1.srt"}).code, 0);
    ASSERT_TRUE(touch::waitFor([&] { return delegate.playbackScreen(); }));
    EXPECT_EQ(delegate.playbackScreen()->playlist(), (QStringList{address, folder + "/50% off #1.mkv"}));
}

TEST(LaunchTest, NobodyWhoNeverAnswersKeepsItFromLeaving) {
    if (bus.pid) {
        LockedKeyring keyring;
        EXPECT_TRUE(
            leavesWhilePlaying("ftp://someone@127.0.0.1:1/a.mkv", [&] { return keyring.calls.contains("Prompt"); }));
        EXPECT_TRUE(touch::waitFor([&] { return keyring.calls.contains("Dismiss"); })) << "the question stays open";
    }

    const QString disk = LibraryFiles::storeFile("pipe.mp4");
    const QByteArray name = disk.toUtf8();
    ASSERT_EQ(mkfifo(name.constData(), 0600), 0);
    const int end = open(name.constData(), O_RDWR | O_CLOEXEC);
    ASSERT_EQ(write(end, "", 1), 1);
    EXPECT_TRUE(leavesWhilePlaying(disk, [&] {
        int unread = 0;
        return ioctl(end, FIONREAD, &unread) == 0 && unread == 0;
    }));
    close(end);
}

TEST(LaunchTest, DoesntStayWhereItWasStarted) {
    const QString stick = LibraryFiles::storeFile("stick");
    ASSERT_TRUE(QDir().mkpath(stick));
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("VESMIRA_HOME", "own");
    QProcess vesmira;
    vesmira.setProcessEnvironment(environment);
    vesmira.setWorkingDirectory(stick);
    vesmira.start(QCoreApplication::applicationDirPath() + "/vesmira");
    EXPECT_TRUE(touch::waitFor([&] { return QFile::exists(stick + "/own/Documents"); }));
    EXPECT_EQ(QFile::symLinkTarget(QString("/proc/%1/cwd").arg(vesmira.processId())), "/");
    vesmira.terminate();
    EXPECT_TRUE(touch::waitFor([&] { return vesmira.state() == QProcess::NotRunning; }));
}

TEST(LaunchTest, EndsInPeaceWithItsDesktop) {
    Desktop desktop;
    if (desktop.name.isEmpty()) GTEST_SKIP() << "no Xvfb";
    QProcess vesmira;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("DISPLAY", desktop.name);
    environment.insert("QT_QPA_PLATFORM", "xcb");
    vesmira.setProcessEnvironment(environment);
    vesmira.start(QCoreApplication::applicationDirPath() + "/vesmira");
    ASSERT_TRUE(touch::waitFor([&] { return vesmira.bytesAvailable() > 0; })) << "the engine says that it runs";
    desktop.server.kill();
    ASSERT_TRUE(touch::waitFor([&] { return vesmira.state() == QProcess::NotRunning; }));
    EXPECT_EQ(vesmira.exitStatus(), QProcess::NormalExit);
    desktop.server.waitForFinished();
}

}  // namespace
