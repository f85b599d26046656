#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QTest>

#include "app/shell/pane_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "platform/ui/animation.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/touch.h"

namespace {

class Pane : public PaneViewController {
  public:
    explicit Pane(const char* title, bool narrow = false) {
        setTitle(title);
        setNarrow(narrow);
    }
};

class PanesTest : public testing::Test {
  protected:
    void SetUp() override {
        animation::setEnabled(false);
        window.setRoot(stack);
        window.show();
        resize(948, 768);
    }

    void resize(int width, int height) {
        window.resize(width, height);
        QCoreApplication::processEvents();
    }

    Pane* open(const char* title, ViewController* from, bool narrow = false) {
        auto* pane = new Pane(title, narrow);
        stack->openPane(pane, from, !from);
        QCoreApplication::processEvents();
        return pane;
    }

    // What is on screen: "Title left-right" for each pane.
    std::string shown() const {
        QStringList all;
        for (NavigationController* pane : stack->panes()) {
            if (!pane->isVisible() || !pane->view()->isVisible()) continue;
            const QRect place = pane->view()->geometry();
            all.append(QString("%1 %2-%3").arg(pane->root()->title()).arg(place.left()).arg(place.right() + 1));
        }
        return all.join(", ").toStdString();
    }

    AppWindow window;
    PanesViewController* stack = new PanesViewController;
};

TEST_F(PanesTest, ShareTheWindow) {
    Pane* sources = open("Sources", nullptr, true);
    EXPECT_EQ(shown(), "Sources 0-345");
    Pane* server = open("Server", sources);
    EXPECT_EQ(shown(), "Sources 0-345, Server 345-948");
    open("Folder", server);
    EXPECT_EQ(shown(), "Server 0-345, Folder 345-948");

    resize(360, 720);
    EXPECT_EQ(shown(), "Folder 0-360");
    Button* back = stack->panes().last()->bar()->backButton();
    EXPECT_TRUE(back->isVisible());
    back->click();
    QCoreApplication::processEvents();
    EXPECT_EQ(shown(), "Server 0-360");
    resize(948, 768);
    EXPECT_EQ(shown(), "Sources 0-345, Server 345-948");

    open("Playlists", nullptr);
    EXPECT_EQ(shown(), "Playlists 0-948");
}

TEST_F(PanesTest, SlideInAsTheySlideOut) {
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    Pane* sources = open("Sources", nullptr, true);
    animation::setEnabled(true);
    stack->openPane(new Pane("Server"), sources, false);
    QCoreApplication::sendPostedEvents();  // which is when the pane is laid out, before anything has moved
    EXPECT_EQ(stack->panes().last()->view()->x(), 948);
}

TEST_F(PanesTest, FollowAFingerThatTakesThemBack) {
    resize(360, 720);
    open("Server", open("Sources", nullptr, true));
    const View *sources = stack->panes()[0]->view(), *server = stack->panes()[1]->view();
    touch::drag(stack->view(), {5, 300}, {105, 300}, 100, false);
    EXPECT_GT(server->x(), 50);
    EXPECT_EQ(sources->geometry().right() + 1, server->x());
    QTest::qWait(20);
    QTest::mouseMove(window.windowHandle(), {60, 300});
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {60, 300});
    EXPECT_EQ(shown(), "Server 0-360") << "the finger thought better of it";
    touch::drag(stack->view(), {5, 300}, {300, 300});
    EXPECT_EQ(shown(), "Sources 0-360");
}

TEST_F(PanesTest, HaveTheKeyboardOnlyWhereTheyAreSeen) {
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    resize(360, 720);
    Pane* sources = open("Sources", nullptr, true);
    sources->setRightItems({new Button("Add")});
    Pane* server = open("Server", sources);
    server->setRightItems({new Button("Edit")});
    for (int i = 0; i < 4; ++i) {
        touch::key(&window, Qt::Key_Tab);
        ASSERT_TRUE(window.focusWidget());
        EXPECT_TRUE(stack->panes()[1]->view()->isAncestorOf(window.focusWidget()));
    }
}

TEST_F(PanesTest, CloseForOthersOpenedFromTheSamePlace) {
    Pane* sources = open("Sources", nullptr, true);
    open("Folder", open("Server", sources));
    open("Other server", sources);
    EXPECT_EQ(stack->panes().size(), 2);

    auto* inside = new ViewController;  // a screen within a pane opens from that pane
    sources->addChild(inside, sources->view());
    open("Third server", inside);
    EXPECT_EQ(shown(), "Sources 0-345, Third server 345-948");

    for (int i = 0; i < 3; ++i) stack->closeLastPane();
    EXPECT_TRUE(stack->panes().isEmpty());
}

}  // namespace
