#include "app/shell/menu_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "tests/support/touch.h"

TEST(MenuTest, ButtonsNeverLieOnEachOtherOrOutsideTheWindow) {
    QList<MenuEntry> entries;
    for (int i = 0; i < 8; ++i) {
        const auto place = i < 4 ? MenuEntry::Place::top : MenuEntry::Place::bottom;
        entries.append({"Sources", "folder", place, true, i < 4, [](MenuViewController&, QWidget*) {}});
    }
    const std::pair<QSize, int> cases[] = {{{1024, 768}, 8}, {{720, 360}, 5}, {{360, 720}, 5}};
    for (const auto& [size, shown] : cases) {
        auto* root = new RootViewController(entries);
        touch::Window window(root, size);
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
