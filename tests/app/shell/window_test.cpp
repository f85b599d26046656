#include <QScreen>

#include "app/data/ui_state.h"
#include "app/shell/menu_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "tests/support/touch.h"

namespace {

struct Start : SharedState {
    Start() {
        makeWindow(
            new RootViewController({{"Sources", "folder", MenuEntry::Place::top, true, true, [](auto&&...) {}}}));
    }
};

TEST(WindowTest, ComesBackAsItWasUnlessTheScreenHasNoRoom) {
    const QSize screen = qApp->primaryScreen()->availableSize();
    const int width = screen.width(), height = screen.height();
    const struct {
        const char* name;
        QSize last, now;  // none: it is maximised
    } cases[] = {
        {"never opened before", {}, {}},
        {"in the middle", {width / 2, height / 2}, {width / 2, height / 2}},
        {"beside another window", {width / 2, height}, {width / 2, height}},
        {"above another window", {width, height / 2}, {width, height / 2}},
        {"all but filling the screen", {width - 4, height - 30}, {}},
        {"on a larger screen", {width * 2, height / 2}, {}},
    };
    for (const auto& [name, last, now] : cases) {
        uiState().setMap({});
        if (!last.isEmpty()) uiState().setValues({{"WindowWidth", last.width()}, {"WindowHeight", last.height()}});
        const Start start;
        EXPECT_EQ(start.window()->isMaximized(), now.isEmpty()) << name;
        EXPECT_TRUE(now.isEmpty() || start.window()->size() == now) << name;
    }
    uiState().setMap({});
}

}  // namespace
