// A real start, of which there is one in a process.
#include <gtest/gtest.h>

#include "app/data/kavendor_utility.h"
#include "app/data/passcodes.h"
#include "app/launch/application.h"
#include "app/player/play_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "platform/ui/text_field.h"
#include "tests/support/touch.h"

namespace {

TEST(LaunchTest, NothingIsSeenOrPlayedBeforeThePasscode) {
    ASSERT_TRUE(Passcodes::set(PasscodeOf::application, "1234"));
    Application delegate;
    delegate.launch({KavendorUtility::newConfigFilePath("film.mkv")});
    RootViewController* root = delegate.rootController();
    ASSERT_TRUE(root->presented());
    EXPECT_FALSE(root->isVisible());
    delegate.open({});  // somebody taps our icon again
    EXPECT_FALSE(delegate.globalPlayViewController());

    auto* field = root->presented()->view()->findChild<TextField*>();
    EXPECT_TRUE(touch::waitFor([&] { return field->isEditing(); }));
    field->setText("1234");
    emit field->returned();
    EXPECT_TRUE(touch::waitFor([&] { return delegate.globalPlayViewController(); })) << "the film waited";

    // As written, and as browsers pass it on.
    for (const char* link : {"vesmira://http://127.0.0.1:1/a.mkv", "Vesmiralite://http//127.0.0.1:1/a.mkv"}) {
        delegate.open({link});
        EXPECT_EQ(delegate.globalPlayViewController()->url(), "http://127.0.0.1:1/a.mkv");
    }
}

}  // namespace
