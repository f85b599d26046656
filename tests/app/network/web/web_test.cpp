/*
 * Checks the web browser, the screen for typed addresses and the rule for which links lead to
 * films. Most tests write a small page into the served folder, open it and tap into it; the pages
 * report back through the fragment of their address, which the test reads from the view. What a
 * link leads to is offered for playing or downloading, and goes on to the player or the shared
 * download queue. The web screen outlives the single test, so these end with openSources() to
 * leave it for the next one. A private session bus stands behind the tests of passwords and of a
 * phone's keyboard.
 */
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QDesktopServices>
#include <QThreadPool>
#include <QTimer>
#include <csignal>

#include "app/network/web/bookmark_view_controller.h"
#include "app/network/web/browser_view_controller.h"
#include "app/network/web/media_links.h"
#include "app/network/web/open_address_view_controller.h"
#include "platform/net/http_client.h"
#include "platform/net/web_view.h"
#include "tests/app/network/served_folder_test_screen.h"
#include "tests/support/session_bus.h"

// The web engine frees some objects as smaller ones than it made.
extern "C" const char* __asan_default_options() {
    // The AddressSanitizer calls this by its C name at the start, before main; without that
    // sanitizer nobody calls it.
    return "new_delete_type_mismatch=0";
}

namespace {

// Made before main, so that the bus is there before anything of the application looks for one. A
// pid of 0 means that none could be started.
const SessionBus bus;

class WebTest : public ServedFolderTestScreen {
  protected:
    WebTest() : ServedFolderTestScreen("http") {}

    static void SetUpTestSuite() {
        // Else the desktop's own would start, and ask for a password for the passwords.
        if (bus.pid) QDBusConnection::sessionBus().registerService("org.freedesktop.secrets");
        ServedFolderTestScreen::SetUpTestSuite();
    }
    // Newer releases of Qt can't end with a page that is open, or waits behind another entry of the menu.
    static void TearDownTestSuite() {
        // The page has to be in front before its pane can be closed, and what was put off for
        // later deletion needs a turn of the event loop before the base ends the application.
        screens().menuViewController()->open("Web");
        screens().panesController()->closeLastPane();
        touch::settle();
        ServedFolderTestScreen::TearDownTestSuite();
    }

    // Filling a field doesn't press Return, so the signal is emitted by hand for the field of that
    // name.
    static void enter(QWidget* screen, const QString& text, const QString& name = "Address") {
        fill(screen, {{name, text}});
        for (TextField* field : screen->findChildren<TextField*>()) {
            if (field->accessibleName() == name) emit field->returned();
        }
    }
    static QString addressIn(QWidget* screen) {
        for (TextField* field : screen->findChildren<TextField*>()) {
            if (field->accessibleName() == u"Address") return field->text();
        }
        return {};
    }
    // The address can change before the page is loaded, hence both conditions. The comparison
    // includes the fragment, so a page that sets one is shown only under its full address.
    static bool shows(const WebView* page, const QString& address) {
        return waitFor([&] { return page->url() == QUrl(address) && !page->isLoading(); });
    }
    // What the player gets; it is closed again.
    std::string played() const {
        // Gives the address without the first character of the playlist's text. It also waits for
        // the player to be gone, or the next call would find the old one and take its address for
        // the new.
        if (!waitFor(player)) return "nothing";
        const std::string address = playlist().substr(1);
        player()->closeScreen();
        waitFor([] { return !player(); });
        return address;
    }
    // A page takes taps only once it is drawn.
    static bool tapUntil(QWidget* page, QPoint place, const std::function<bool()>& condition) {
        // Taps again every two seconds until the condition holds, so the page may get more than
        // one tap. Where taps are counted, touch::tap must be used alone.
        return waitFor([&] {
            touch::tap(page, place);
            return touch::waitFor(condition, 2000);
        });
    }
    // As a system does that is short of memory.
    static void endPages(const QString& parent = "/proc/self") {
        // Linux lists the children of a process by thread, so all threads are read. Renderers may
        // be grandchildren, started by a helper process, and so the search goes down through the
        // others. A thread without children gives one empty entry, which is not followed.
        for (const QString& thread : QDir(parent + "/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            for (const QByteArray& child : contentOf(parent + "/task/" + thread + "/children").trimmed().split(' ')) {
                const QString process = "/proc/" + child;
                if (contentOf(process + "/cmdline").contains("--type=renderer"))
                    kill(child.toInt(), SIGKILL);
                else if (!child.isEmpty())
                    endPages(process);
            }
        }
    }
    static bool isOffered() { return touch::button(app->window(), "Play the file"); }
    // Looks for the library among the files mapped into this process, which tells whether it was
    // loaded at all.
    static bool isEngineLoaded() { return contentOf("/proc/self/maps").contains("WebEngineCore"); }
};

TEST_F(WebTest, LinksToFilmsAreToldFromPages) {
    SettingsStore::set("BrowserFileHostCWeb", "www.c");
    SettingsStore::set("BrowserFileHostC", "c");
    const std::pair<const char*, bool> cases[] = {
        {"http://a.org/x.Mp4", true},          {"http://a.org/x.srt", true},        {"http://a.org/x.mp4?t=1", false},
        {"http://www.c.cn/file/x.avi", false}, {"http://d1.c.cn/download/7", true}, {"http://a./dl/7", false},
    };
    for (const auto& [address, isFile] : cases) EXPECT_EQ(leadsToMedia(address), isFile) << address;
}

TEST_F(WebTest, CheckPagesSwitchDownloadsOff) {
    // With no check page set, downloads are offered at once.
    EXPECT_TRUE(DownloadPermission().offers("http://a.org/x.avi"));
    SettingsStore::set("BrowserLocalCheckPage", url("gone-local.html"));
    // A new object is asked before its server could answer, and so far the answer is no. The page
    // it asks for doesn't exist anyway.
    EXPECT_FALSE(DownloadPermission().offers("http://192.168.1.2/x.avi"));  // before the answer
    // Of the two pages this one exists, and it is enough for addresses within the local network.
    // It says nothing about a.org.
    SettingsStore::set("BrowserInternalCheckPage", url("film.avi"));
    const DownloadPermission onlyLocal;
    EXPECT_TRUE(waitFor([&] { return onlyLocal.offers("http://192.168.1.2/x.avi"); }));
    // A late answer could still change the result, so all requests are awaited and their answers
    // delivered before the refusal is checked.
    QThreadPool::globalInstance()->waitForDone();
    touch::settle();
    EXPECT_FALSE(onlyLocal.offers("http://a.org/x.avi"));
}

TEST_F(WebTest, TypedAddressesArePlayedAndRemembered) {
    openSources();
    tapRow(sources->table(), "Open URL");
    auto* screen = top<OpenAddressViewController>();
    const std::pair<const char*, const char*> cases[] = {
        {"http://h/a b.avi&friendly_name=me@home", "http://h/a%20b.avi"},
        {"rtsp://anna:geh%40im@h:554/live?", "ffmpeg://rtsp://anna:geh%40im@h:554/live?tcp"},
        {"rtsp://anna@h:554/live?", "ffmpeg://rtsp://anna:geh%40im@h:554/live?tcp"},
        {"rtsp://h/live?TCP", "ffmpeg://rtsp://h/live?TCP"},
        {"RTSP://h/live", "RTSP://h/live"},
        {"192.168.1.10:8000/film.mp4", "http://192.168.1.10:8000/film.mp4"},
        {"nas:8000/a?from=http://b", "http://nas:8000/a?from=http://b"},
        {"/nowhere/a film.mp4", "/nowhere/a film.mp4"},
    };
    for (const auto& [typed, expected] : cases) {
        enter(screen->view(), typed);
        EXPECT_EQ(played(), expected);
    }
    // The password worked for the third case, so it is remembered, but not in any of the stores.
    EXPECT_FALSE(stores().contains("geh"));
    fill(screen->view(), {{"Address", "rtsp://h"}});
    EXPECT_EQ(rows(screen->table()), "rtsp://h/live?TCP, RTSP://h/live");
    fill(screen->view(), {{"Address", ""}});
    // Eight were played, seven are listed: the two of anna differ by the password alone, which is
    // not part of the row.
    EXPECT_EQ(screen->table()->rowCount(0), 7);
    EXPECT_EQ(textsIn(row(screen->table(), "http://h/a b.avi")), "http://h/a b.avi | me@home");
    tapRow(screen->table(), "http://h/a b.avi");
    tap(screen->view(), "Play");
    EXPECT_EQ(played(), "http://h/a%20b.avi");
}

TEST_F(WebTest, ALinkInAPageIsPlayedAndDownloaded) {
    // The links fill the left and the right half, so a tap at x = 50 or at 50 from the right edge
    // can't miss. The left one leads to a guarded film, the right one would open a new window. The
    // script sets the cookie that "member/" asks for further down.
    serve("page.html",
          "<html><script>document.cookie = 'member=anna; path=/'</script><a style='position:fixed;inset:0 50% 0 0' "
          "href='guarded/film.avi'>Film</a>"
          "<a style='position:fixed;inset:0 0 0 50%' href='film.avi' target=_blank>Film</a></html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    // The engine is large, so opening the screen must not load it yet; the first address does.
    EXPECT_FALSE(isEngineLoaded());
    const auto tapLink = [&](int x) { return tapUntil(page, {x, 100}, isOffered); };
    // Typed without its scheme, which has to be added.
    enter(screen->view(), url("page.html").mid(qstrlen("http://")));
    ASSERT_TRUE(shows(page, url("page.html")));
    EXPECT_TRUE(isEngineLoaded());

    ASSERT_TRUE(tapLink(50));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole");
    ASSERT_TRUE(tapLink(page->width() - 50));
    tap(app->window(), "Play the file");
    EXPECT_EQ(played(), url("film.avi").toStdString());
    // Playing must not have replaced the page: the film is offered in its place, not opened in it.
    ASSERT_TRUE(shows(page, url("page.html")));
    // The browser can't show FTP itself, so the address is handed on as a film, with its scheme in
    // small letters.
    enter(screen->view(), "FTP://127.0.0.1/film.avi");
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Play the file");
    EXPECT_EQ(played(), "ftp://127.0.0.1/film.avi");
    ASSERT_TRUE(shows(page, url("page.html")));
    enter(screen->view(), url("member/film.avi"));
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole");
    enter(screen->view(), url("named/film.avi") + '#');  // not by its address
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole");

    serve("7", film);
    // An address without an ending is no known film before the server answers. The ending .dv
    // comes from that answer, and both the stored file and the player's title must carry it, while
    // the player still gets the plain address.
    enter(screen->view(), url("tape/7"));
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole");
    EXPECT_EQ(queue().rows().last().filePath, "/7.dv");
    enter(screen->view(), url("tape/7"));
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Play the file");
    EXPECT_EQ(player()->session().title(), "7.dv");
    EXPECT_EQ(played(), url("tape/7").toStdString());
    // Both are lists that name the pieces of a film. They can be played, but a download would
    // store just the list.
    for (const char* list : {"news.m3u8", "news.mpd"}) {
        serve(list, film);
        enter(screen->view(), url(list));
        ASSERT_TRUE(waitFor(isOffered)) << list;
        EXPECT_FALSE(touch::button(app->window(), "Download the file")) << "the film isn't in it";
        touch::key(app->window(), Qt::Key_Escape);
        ASSERT_TRUE(waitFor([] { return !isOffered(); }));
    }
    serve("films.zip", film);
    enter(screen->view(), url("films.zip"));
    ASSERT_TRUE(waitFor(alert));
    EXPECT_EQ(closeAlert(), "films.zip | Only films, music and subtitles can be played or downloaded here.");

    // Refused before anything is loaded, so the former page stays.
    enter(screen->view(), "no address");
    EXPECT_EQ(closeAlert(), "This address can't be used.");
    EXPECT_EQ(page->url(), QUrl(url("page.html")));

    tap(screen->view(), "Bookmark");
    // Adding the same page twice must leave one bookmark, which the single row below shows.
    for (int twice = 0; twice < 2; twice++)
        tap(screen->findChild<BookmarkViewController*>()->navigationController()->view(), "Add");
    screen->findChild<BookmarkViewController*>()->dismiss();
    // Moves to another page, so that the tap on the bookmark has something to change.
    enter(screen->view(), url("log"));
    ASSERT_TRUE(shows(page, url("log")));
    tap(screen->view(), "Bookmark");
    // The list that was dismissed may still be among the children until it is deleted, so the
    // newest is taken.
    auto* bookmarks = screen->findChildren<BookmarkViewController*>().last()->view()->findChild<TableView*>();
    EXPECT_EQ(rows(bookmarks), url("page.html").toStdString());
    touch::tapRow(bookmarks, {0, 0});
    EXPECT_TRUE(shows(page, url("page.html")));
    openSources();
}

TEST_F(WebTest, PagesFillTheScreenAndWaitForTheirReader) {
    // The random fragment is set anew at each load, so an unchanged address later proves that the
    // page was kept.
    serve("page.html",
          "<html><body onclick='document.body.requestFullscreen()'><script>location.hash = Math.random()</script>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    const WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(waitFor([&] { return page->url().hasFragment() && !page->isLoading(); }));
    const QUrl address = page->url();
    for (int twice = 0; twice < 2; twice++) {
        ASSERT_TRUE(tapUntil(screen->browserView(), {50, 100}, [&] { return app->window()->isFullScreen(); }));
        EXPECT_EQ(page->size(), app->window()->size());
        // The last child of a window lies on top of its others. The notice must be above the page,
        // or nobody would learn which site fills the screen.
        auto* above = qobject_cast<QWidget*>(app->window()->children().last());
        ASSERT_TRUE(above);
        EXPECT_EQ(textsIn(above), "127.0.0.1\nfills the screen");
        // The first round leaves by Escape. The second stays in full screen, so that the switch to
        // another entry of the menu has to end it.
        if (twice) break;
        touch::key(app->window(), Qt::Key_Escape);
        ASSERT_TRUE(waitFor([&] { return !app->window()->isFullScreen(); }));
        EXPECT_TRUE(screen->view()->isAncestorOf(page));
    }
    openMenu("Playlists");  // as when another program asks for something
    EXPECT_FALSE(app->window()->isFullScreen());
    tap(screens().menuViewController()->view(), "Web");
    // Gives a reload, if there were one, the time to show itself in the address.
    touch::settle(500);
    EXPECT_EQ(top<BrowserViewController>(), screen);
    EXPECT_EQ(page->url(), address) << "it was loaded anew";
    openSources();
}

TEST_F(WebTest, ANewStartPageComesWhereNobodyHasGoneFurther) {
    for (const char* page : {"first.html", "second.html", "third.html"}) serve(page, "<html>Welcome</html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    const WebView* page = screen->browserView();
    // The field counts only while it is visible; it appears once a search address is set.
    const auto hasSearch = [&] {
        return std::ranges::any_of(screen->view()->findChildren<TextField*>(), [](const TextField* field) {
            return field->accessibleName() == u"Search" && field->isVisible();
        });
    };
    EXPECT_FALSE(hasSearch());
    SettingsStore::set("BrowserSearchAddress", url("search"));
    // The space at the end must be dropped, as it would spoil the address.
    SettingsStore::set("BrowserStartPage", url("first.html") + ' ');
    EXPECT_TRUE(shows(page, url("first.html")));
    EXPECT_TRUE(hasSearch());

    // While another entry is in front the new start page waits, and it is loaded when the reader
    // comes back.
    openMenu("Playlists");
    SettingsStore::set("BrowserStartPage", url("second.html"));
    touch::settle();
    EXPECT_EQ(page->url(), url("first.html")) << "nobody sees it";
    tap(screens().menuViewController()->view(), "Web");
    EXPECT_TRUE(shows(page, url("second.html")));

    // Now the address was entered by hand. It is the same one as an earlier start page, yet it
    // counts as a page somebody chose, and a new start page must not take it away.
    enter(screen->view(), url("first.html"));
    ASSERT_TRUE(shows(page, url("first.html")));
    SettingsStore::set("BrowserStartPage", url("third.html"));
    touch::settle(500);
    EXPECT_EQ(page->url(), url("first.html")) << "somebody reads it";

    // The spaces around the words are cut off. Without a "%s" the words are appended as "?q=a+b";
    // with one they take its place, as "a%20b".
    for (const auto& [engine, expected] : {std::pair{"log", "log?q=a+b"}, {"log?words=%s", "log?words=a%20b"}}) {
        SettingsStore::set("BrowserSearchAddress", url(engine));
        enter(screen->view(), " a b ", "Search");
        EXPECT_EQ(addressIn(screen->view()), url(expected));
    }
    openSources();
}

TEST_F(WebTest, TypingGoesOnInThePageThatWasAskedFor) {
    // The input takes the focus by itself and copies what is typed into the fragment, which shows
    // that the keys have arrived in the page.
    serve("page.html", "<html><input autofocus oninput='location.hash = value'>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    auto* address = screen->view()->findChild<TextField*>();
    address->beginEditing();
    enter(screen->view(), url("page.html"));
    EXPECT_FALSE(address->isEditing()) << "it would keep a phone's keyboard up until the page is there";
    for (const QString& site : {url("page.html"), url("page.html").replace("127.0.0.1", "localhost")}) {
        // In the first round the page was already entered above and has no fragment yet. The
        // second round finds the one left by typing and goes to the other host name, which the
        // engine treats as another site.
        if (screen->browserView()->url().hasFragment()) enter(screen->view(), site);
        ASSERT_TRUE(shows(screen->browserView(), site));
        EXPECT_TRUE(waitFor([&] {  // it takes keys only once it is drawn, and chokes on hundreds before
            // The key goes to the window and not to the page, so it arrives there only if the page
            // has the focus.
            QTest::keyClick(app->window()->windowHandle(), Qt::Key_A);
            return touch::waitFor([&] { return screen->browserView()->url().hasFragment(); }, 2000);
        })) << site.toStdString();
    }

    // A page that is covered is hidden, and when it is uncovered the focus must return to it, or
    // the keys would go nowhere.
    screen->present(new ViewController);  // as a film does
    EXPECT_TRUE(waitFor([&] { return !screen->browserView()->isVisible(); })) << "nobody could silence it";
    screen->dismiss();
    EXPECT_TRUE(screen->browserView()->isAncestorOf(app->window()->focusWidget()));
    openSources();
}

TEST_F(WebTest, APageWhoseProcessWasEndedComesBackAsItWas) {
    // The first load has no state, so it stores one and becomes "#read". A page restored with its
    // history finds the state and becomes "#on", while a page simply loaded anew would be "#read"
    // again.
    serve("page.html",
          "<html><script>history.state ? location.hash = 'on' : history.replaceState(1, '', '#read')</script>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    const WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(shows(page, url("page.html#read")));
    // Nothing else is done here: the view itself has to notice the loss and bring the page back.
    endPages();
    EXPECT_TRUE(shows(page, url("page.html#on")));
    openSources();
}

TEST_F(WebTest, PagesMayAskButNotForEver) {
    serve("page.html", "<html>Welcome</html>");
    // The script heads for the film ten times a second, so a question after each attempt would
    // never let the reader go.
    serve("trap.html", "<html><script>setInterval(() => location = 'film.avi', 100)</script></html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    enter(screen->view(), url("auth/page.html"));
    ASSERT_TRUE(waitFor(alert));
    const QList<TextField*> fields = alert()->findChildren<TextField*>();
    // The first field is for the user name, the last for the password.
    fields.first()->setText("anna");
    fields.last()->setText("geheim");
    tap(alert(), "Connect");
    // The name shows in the address, the password must not be stored. The download below then uses
    // this login without a second question.
    EXPECT_TRUE(waitFor([&] { return screen->browserView()->url().userName() == u"anna"; }));
    EXPECT_FALSE(alert());
    EXPECT_FALSE(stores().contains("geheim"));
    enter(screen->view(), url("auth/film.avi"));
    ASSERT_TRUE(waitFor(isOffered));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole") << "the server's films have the same login";

    enter(screen->view(), url("trap.html"));
    ASSERT_TRUE(waitFor(isOffered));
    touch::key(app->window(), Qt::Key_Escape);
    // In two seconds the page tries about twenty times, and none of them may bring the offer back
    // once it was declined.
    EXPECT_FALSE(touch::waitFor(isOffered, 2000)) << "it can't be left";
    openSources();
}

TEST_F(WebTest, PagesAnswerEachTapHoweverQuick) {
    serve("page.html",
          "<html><button style='position:fixed;inset:0 50% 0 0' "
          "onclick='confirm(1); location.hash = Number(location.hash.slice(1)) + 1'>Ask</button>"
          "<a style='position:fixed;inset:0 0 0 50%' href='film.avi'>Film</a></html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(shows(page, url("page.html")));

    // confirm() holds the page up until it is answered, so the answer comes from a timer that
    // looks for the button twenty times a second.
    QTimer answers;
    QObject::connect(&answers, &QTimer::timeout, [] {
        if (Button* ok = touch::button(app->window(), "OK")) touch::tap(ok);
    });
    answers.start(50);
    const auto asked = [&] { return page->url().fragment().toInt(); };
    ASSERT_TRUE(tapUntil(page, {50, 100}, [&] { return asked() > 0; }));
    // The taps before may have been more than one, so the count starts from what is there. From
    // here each tap is made once and must raise the number by exactly one; a tap that gets lost or
    // counts double ends the test.
    for (int before = asked(), i = 1; i <= 6; i++) {
        touch::tap(page, {50, 100});
        ASSERT_TRUE(touch::waitFor([&] { return asked() == before + i; }, 5000)) << "question " << i;
    }

    // The same link must be offered again after the offer was closed.
    for (int twice = 0; twice < 2; twice++) {
        touch::tap(page, {page->width() - 50, 100});
        ASSERT_TRUE(touch::waitFor(isOffered, 5000));
        touch::key(app->window(), Qt::Key_Escape);
        ASSERT_TRUE(waitFor([] { return !isOffered(); }));
    }
    openSources();
}

TEST_F(WebTest, PagesGetTheirAnswers) {
    serve(
        "page.html",
        "<html><body onclick=\"alert('<b>Hello</b>'); location.hash = [confirm('Old?'), prompt('Name?', 'Guest')]\">");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(shows(page, url("page.html")));
    // The page is waited for until it has its answer, so that must come from a timer.
    QString button = "OK";
    std::string asked;
    QTimer answers;
    // Fires once and is started again at the end of its own work, so a slow answer is never
    // interrupted by the next look.
    answers.setSingleShot(true);
    QObject::connect(&answers, &QTimer::timeout, [&] {
        if (alert()) {
            asked += textsIn(alert()) + "; ";
            fill(alert(), {{"Name?", "Anna"}});
            // A plain alert has no "Cancel" to tap, so "OK" serves where the wanted button is
            // absent.
            tap(alert(), touch::button(alert(), button) ? button : "OK");
        }
        answers.start(50);
    });
    answers.start(50);
    const auto hasGot = [&](const char* answer) { return [=] { return page->url().fragment() == answer; }; };
    ASSERT_TRUE(tapUntil(page, {50, 100}, hasGot("true,Anna")));
    // The markup is shown as text, and each question names the site that asks it. Only the
    // beginning is compared, as a repeated tap may have asked everything again.
    EXPECT_TRUE(asked.starts_with("127.0.0.1 | <b>Hello</b>; 127.0.0.1 | Old?; 127.0.0.1 | Name?; ")) << asked;
    button = "Cancel";
    EXPECT_TRUE(tapUntil(page, {50, 100}, hasGot("false,")));
    openSources();
}

TEST_F(WebTest, TheAddressIsThatOfThePageThatIsThere) {
    // The picture is never delivered, so the page is there but still loading while the checks are
    // made.
    serve("page.html", "<html><a style='position:fixed;inset:0' href='film.avi'>Film</a><img src='silent/1'></html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    // The part before the "@" is a user name that looks like a host. The field must show the
    // address without it, so that the real host is the one that is read.
    enter(screen->view(), url("page.html", "www.bank.org"));
    EXPECT_TRUE(waitFor([&] { return addressIn(screen->view()) == url("page.html"); }));
    EXPECT_TRUE(page->isLoading());
    ASSERT_TRUE(tapUntil(page, {50, 100}, isOffered));
    // An offered link must not put its own address in the field, since the page has stayed.
    EXPECT_EQ(addressIn(screen->view()), url("page.html"));
    touch::key(app->window(), Qt::Key_Escape);
    openSources();
}

TEST_F(WebTest, WhatATapOpensLiesOverThePage) {
    // The random fragment again shows that the page below was kept and not loaded anew, however
    // the one above it goes away.
    serve("page.html",
          "<html><script>location.hash = Math.random()</script><body onclick=\"window.open('over.html')\">");
    serve("over.html", "<html><body onclick='window.close()'>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(waitFor([&] { return page->url().hasFragment() && !page->isLoading(); }));
    const QUrl before = page->url();
    // The same view gives the address of whatever lies on top, so it changes when the opened page
    // comes and goes.
    const auto isCovered = [&] { return page->url() == QUrl(url("over.html")); };
    const auto isAsBefore = [&] { return page->url() == before; };
    ASSERT_TRUE(tapUntil(page, {50, 100}, isCovered));
    tap(screen->view(), "Back");
    EXPECT_TRUE(isAsBefore());
    ASSERT_TRUE(tapUntil(page, {50, 100}, isCovered));
    EXPECT_TRUE(tapUntil(page, {50, 100}, isAsBefore)) << "it has closed itself";
    ASSERT_TRUE(tapUntil(page, {50, 100}, isCovered));  // the application may also end so
    openSources();
}

class Desktop : public QObject {
    Q_OBJECT
  public:
    // Qt calls the handler by the name of its slot, which is why the class needs Q_OBJECT and the
    // .moc at the end of the tests.
    Desktop() { QDesktopServices::setUrlHandler("steam", this, "open"); }
    // Qt keeps the pointer to this object, so it must be taken back before the object is gone.
    ~Desktop() override { QDesktopServices::unsetUrlHandler("steam"); }
    QList<QUrl> opened;
  public slots:
    void open(const QUrl& url) { opened.append(url); }
};

TEST_F(WebTest, OtherApplicationsOpenOnlyWhatTheirUserWants) {
    serve("page.html", "<html><a style='position:fixed;inset:0' href='steam://run/1'>Game</a></html>");
    Desktop desktop;
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(shows(page, url("page.html")));
    // The list is checked before each answer, so in the second round it also proves that "Cancel"
    // opened nothing.
    for (const char* answer : {"Cancel", "Open"}) {
        ASSERT_TRUE(tapUntil(page, {50, 100}, alert));
        EXPECT_TRUE(desktop.opened.isEmpty());
        touch::settle(600);  // quicker taps don't count
        tap(alert(), answer);
    }
    EXPECT_EQ(desktop.opened, QList{QUrl("steam://run/1")});
    openSources();
}

TEST_F(WebTest, ServersTakeADownloadForTheFramesOwn) {
    serve("page.html", "<html><a style='position:fixed;inset:0' href='guarded/film.avi'>Film</a></html>");
    // The outer page is on localhost, the inner one on 127.0.0.1. The guarded film is sent only if
    // the frame's own page is named as the one that led there, not the page in the address field.
    serve("outer.html",
          "<html><iframe style='position:fixed;inset:0' src='" + url("page.html").toUtf8() + "'></iframe>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    const QString outer = url("outer.html").replace("127.0.0.1", "localhost");
    enter(screen->view(), outer);
    ASSERT_TRUE(shows(screen->browserView(), outer));
    ASSERT_TRUE(tapUntil(screen->browserView(), {50, 100}, isOffered));
    tap(app->window(), "Download the file");
    EXPECT_EQ(outcome(), "whole");
    // The server's log shows that the request named itself like a browser.
    EXPECT_TRUE(HttpClient::ask({QUrl(url("log"))}, {}).body.contains("/guarded/film.avi - Mozilla/"));
    // A new store object reads the list again, so the name the browser gives itself must have been
    // saved with the download.
    EXPECT_TRUE(DownloadListStore().rows().last().userAgent.startsWith(u"Mozilla/")) << "it may go on after a restart";
    openSources();
}

// Plays the on-screen keyboard of a phone: it owns that service's name on the bus and remembers
// whether it was last asked to show or to hide.
class PhoneKeyboard : public QDBusVirtualObject {
  public:
    PhoneKeyboard() {
        // A connection of its own, apart from the one the application uses, so that the calls
        // really travel over the bus. The object is registered before the name, so whoever finds
        // the name also finds the object.
        QDBusConnection own = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "keyboard");
        own.registerVirtualObject("/sm/puri/OSK0", this);
        own.registerService("sm.puri.OSK0");
    }
    ~PhoneKeyboard() override { QDBusConnection::disconnectFromBus("keyboard"); }

    QString introspect(const QString&) const override { return {}; }
    // The first argument tells whether to show; without one it counts as hide. A reply is sent for
    // any call, or the caller would wait for it.
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        isVisible = call.arguments().value(0).toBool();
        return bus.send(call.createReply());
    }

    std::atomic<bool> isVisible = false;
};

TEST_F(WebTest, APhonesKeyboardComesForAllThatTakesText) {
    if (!bus.pid) GTEST_SKIP() << "no dbus-daemon";
    const PhoneKeyboard keyboard;
    // Two seconds suffice for the call to arrive. For something that must not happen, the loop
    // below waits just 100 milliseconds in each round.
    const auto becomes = [&](bool visible) {
        return touch::waitFor([&] { return keyboard.isVisible == visible; }, 2000);
    };
    app->window()->activateWindow();  // a page may have asked something
    openSources();
    tap(sources->navigationController()->view(), "Add");
    tapRow(sheet()->findChild<TableView*>(), "Windows Host (Samba)");
    touch::tap(sheet()->findChild<TextField*>());
    EXPECT_TRUE(becomes(true));
    const QSize size = app->window()->size();
    app->window()->resize(720, 113);  // what it leaves of a phone held sideways
    for (const char* field : {"Username", "Password", "Title"}) {
        // Return moves on to the next field. The keyboard must stay up between the two, as it
        // would flicker if it were hidden and shown again.
        touch::key(app->window(), Qt::Key_Return);  // by the same keyboard
        EXPECT_FALSE(touch::waitFor([&] { return !keyboard.isVisible; }, 100)) << field;
        const QWidget* input = app->window()->focusWidget();
        ASSERT_TRUE(input) << field;
        // The focus lies on an inner widget, and its parent is the field with the name.
        const QWidget* typed = input->parentWidget();
        EXPECT_EQ(typed->accessibleName(), field);
        // All of the field must be in view: at a height of 113 it has to be scrolled there when it
        // gets the focus.
        EXPECT_EQ(typed->visibleRegion().boundingRect(), typed->rect()) << field;
    }
    // After the last field there is nowhere to go on to, so now the keyboard goes away.
    touch::key(app->window(), Qt::Key_Return);
    EXPECT_TRUE(becomes(false));
    screens().presented()->dismiss();
    app->window()->resize(size);

    // The input begins 300 below the top and is 100 high, so a tap at 350 hits it and one at 50
    // hits the empty page.
    serve("page.html",
          "<html><body style='margin:0' onscroll=\"location.hash = 'scrolled'\">"
          "<input style='margin-top:300px;width:100%;height:100px'></body></html>");
    openMenu("Web");
    auto* screen = top<BrowserViewController>();
    WebView* page = screen->browserView();
    enter(screen->view(), url("page.html"));
    ASSERT_TRUE(shows(page, url("page.html")));
    ASSERT_TRUE(tapUntil(page, {50, 350}, [&] { return keyboard.isVisible.load(); }));
    touch::tap(page, {50, 50});
    EXPECT_TRUE(becomes(false));
    touch::tap(page, {50, 350});
    EXPECT_TRUE(becomes(true));
    // At this height the input lies below the visible part. Only scrolling it into view sets the
    // fragment, so the fragment proves that the page has followed.
    app->window()->resize(size.width(), 300);
    EXPECT_TRUE(waitFor([&] { return page->url().hasFragment(); })) << "it is typed behind the keyboard";
    app->window()->resize(size);
    // Leaving the page while its input still has the focus must hide the keyboard as well.
    openSources();
    EXPECT_TRUE(becomes(false));
}

}  // namespace

#include "web_test.moc"
