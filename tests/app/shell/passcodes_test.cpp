#include "app/data/passcodes.h"

#include <gtest/gtest.h>

#include <QCoreApplication>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/shell/passcode_change_view_controller.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

class PasscodesTest : public testing::Test {
  protected:
    void SetUp() override {
        animation::setEnabled(false);
        Passcodes::set(PasscodeOf::folders, {});
        window.resize(360, 720);
        window.show();
        window.activateWindow();
    }

    void show(ViewController* screen) {
        root = new ViewController;
        navigation = new NavigationController(root);
        window.setRoot(navigation);
        navigation->push(screen);
        QCoreApplication::processEvents();
    }

    static void type(ViewController* screen, const QStringList& texts) {
        const QList<TextField*> fields = screen->view()->findChildren<TextField*>();
        ASSERT_EQ(fields.size(), texts.size());
        for (qsizetype i = 0; i < fields.size(); ++i) {
            fields[i]->setText(texts[i]);
            emit fields[i]->edited(texts[i]);
        }
        emit fields.last()->returned();
        QCoreApplication::processEvents();
    }

    AppWindow window;
    ViewController* root = nullptr;
    NavigationController* navigation = nullptr;
};

TEST_F(PasscodesTest, TheFirstLockedFolderChoosesThePasscode) {
    const QString folder = LibraryFiles::libraryFolder() + "/Series";
    const auto ask = [&](bool lock) {
        auto* screen = new PasscodeChangeViewController(PasscodeOf::folders,
                                                        [folder, lock] { Passcodes::setLocked(folder, lock); });
        show(screen);
        return screen;
    };
    PasscodeChangeViewController* screen = ask(true);
    type(screen, {"open it", "opne it"});
    EXPECT_TRUE(screen->view()->findChildren<TextField*>().last()->isEditing()) << "it is to be typed again";
    type(screen, {"", ""});
    EXPECT_EQ(navigation->top(), screen);
    EXPECT_FALSE(Passcodes::isLocked(folder));
    type(screen, {"open it", "open it"});
    EXPECT_EQ(navigation->top(), root);
    EXPECT_TRUE(Passcodes::isLocked(folder));
    EXPECT_TRUE(Passcodes::isSet(PasscodeOf::folders));
    EXPECT_FALSE(SettingsStore::text("FolderPasswordKey").contains("open it"));

    type(ask(false), {"let me in"});
    EXPECT_TRUE(Passcodes::isLocked(folder));
    type(ask(false), {"open it"});
    EXPECT_FALSE(Passcodes::isLocked(folder));
}

TEST_F(PasscodesTest, ArentTypedBehindAKeyboard) {
    window.resize(720, 113);  // what it leaves of a phone held sideways
    auto* screen = new PasscodeChangeViewController(PasscodeOf::folders, nullptr);
    show(screen);
    for (TextField* field : screen->view()->findChildren<TextField*>()) {
        field->beginEditing();
        QCoreApplication::processEvents();
        EXPECT_EQ(field->visibleRegion().boundingRect(), field->rect()) << field->accessibleName().toStdString();
    }
}

TEST_F(PasscodesTest, OpenADoorUntilThereIsAnotherOne) {
    SettingsStore::set("FolderPasswordOn", "1");
    SettingsStore::set("FolderPasswordKey", "1234");  // as older stores have it
    FolderPass pass;
    EXPECT_FALSE(pass.isGood());
    show(new ViewController);
    auto* unlock = new PasscodeGateViewController([&](const FolderPass& given) { pass = given; });
    root->present(unlock);
    QCoreApplication::processEvents();
    type(unlock, {"123"});
    EXPECT_FALSE(pass.isGood());
    type(unlock, {"1234"});
    EXPECT_TRUE(pass.isGood());
    EXPECT_FALSE(root->presented());
    EXPECT_NE(SettingsStore::text("FolderPasswordKey"), "1234") << "no longer in the clear";
    EXPECT_TRUE(Passcodes::matches(PasscodeOf::folders, "1234"));
    for (const char* passcode : {"", "1234"}) Passcodes::set(PasscodeOf::folders, passcode);
    EXPECT_FALSE(pass.isGood()) << "somebody else may have the device by now";
}

TEST_F(PasscodesTest, NobodyIsAskedForOneThatIsOff) {
    show(new ViewController);
    bool isOpen = false;
    FolderDoor::ask([&](const FolderPass&) { isOpen = true; });  // by a list that hasn't heard of it yet
    EXPECT_TRUE(isOpen);
    EXPECT_FALSE(root->presented());
}

}  // namespace
