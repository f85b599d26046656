#include "app/shell/menu_view_controller.h"
#include "app/shell/pane_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/touch.h"

TEST(MenuTest, ButtonsNeverLieOnEachOtherOrOutsideTheWindow) {
    QList<MenuEntry> entries;
    for (int i = 0; i < 8; ++i) {
        const auto place = i < 4 ? MenuEntry::Place::top : MenuEntry::Place::bottom;
        entries.append({"Sources", "folder", place, true, i < 4, [](MenuViewController&, QWidget*) {}});
    }
    const std::pair<QSize, int> cases[] = {{{1024, 768}, 8}, {{720, 288}, 5}, {{360, 720}, 5}};
    for (const auto& [size, shown] : cases) {
        auto* root = new RootViewController(entries);
        touch::Window window(root, size);
        EXPECT_EQ(window.size(), size) << "a phone held sideways has no more, in its shell";
        const View* menu = root->menuViewController()->view();
        QRegion free(menu->rect());
        int count = 0;
        for (const Button* button : menu->findChildren<Button*>()) {
            if (!button->isVisible()) continue;
            EXPECT_TRUE((QRegion(button->geometry()) - free).isEmpty()) << size.width();
            free -= button->geometry();
            ++count;
        }
        EXPECT_EQ(count, shown) << size.width();
    }
}

TEST(MenuTest, ABarBelowThePanesGivesWayToAKeyboard) {
    auto* root = new RootViewController({{"Sources", "folder", MenuEntry::Place::top, true, true, [](auto&&...) {}}});
    touch::Window window(root, {720, 288});
    const QWidget* panes = root->panesController()->view();
    View bar(&window);
    bar.resize(720, 56);
    root->dock(&bar);
    for (const auto& [height, left] : {std::pair(288, 232), {108, 108}, {288, 232}}) {
        window.resize(720, height);
        EXPECT_TRUE(touch::waitFor([&] { return panes->height() == left && bar.y() == left; }))
            << height << " leave " << panes->height();
    }
}

TEST(MenuTest, EntriesComeBackAsTheyWereLeft) {
    class Locked : public PaneViewController {
        bool showsGuarded() const override { return true; }
    };
    const auto open = [](MenuViewController& menu, QWidget*) { menu.showPane(new PaneViewController); };
    auto* root = new RootViewController({{"Sources", "folder", MenuEntry::Place::top, true, true, open},
                                         {"Web", "web", MenuEntry::Place::top, true, true, open}});
    touch::Window window(root);
    const PanesViewController* panes = root->panesController();
    const auto tap = [&](const char* title) { touch::tap(touch::button(&window, title)); };

    NavigationController* sources = panes->panes().first();
    const QPointer<ViewController> folder = new PaneViewController;
    sources->push(folder);
    sources->push(new Locked);
    tap("Web");
    NavigationController* const web = panes->panes().first();
    EXPECT_FALSE(sources->view()->isVisible());
    root->panesController()->openPane(new PaneViewController, folder, false);  // a server has answered at last
    EXPECT_EQ(panes->panes(), QList{web});

    tap("Sources");
    ASSERT_EQ(panes->panes(), QList{sources});
    EXPECT_EQ(sources->top(), folder) << "only what is locked has closed";
    EXPECT_TRUE(folder->view()->isVisible());
    tap("Web");
    EXPECT_EQ(panes->panes().first(), web);
    root->menuViewController()->open("Sources");
    touch::settle();
    EXPECT_FALSE(folder) << "from its beginning";
}
