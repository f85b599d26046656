// The plug-in with the web engine, which is too heavy to be loaded at every start.
#include <signal.h>
#include <unistd.h>

#include <QApplication>
#include <QAuthenticator>
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QHideEvent>
#include <QLocale>
#include <QPointer>
#include <QRegularExpression>
#include <QStackedWidget>
#include <QTimer>
#include <QUuid>
#include <QWebEngineCookieStore>
#include <QWebEngineDownloadRequest>
#include <QWebEngineFullScreenRequest>
#include <QWebEngineHistory>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineView>
#include <QWindow>
#include <algorithm>
#include <clocale>
#include <memory>
#include <vector>

#include "platform/net/web_engine/web_engine.h"

namespace {

// Out of reach of the page's own scripts.
QWebEngineScript inEachFrame(QWebEngineScript::InjectionPoint when, const QString& code) {
    QWebEngineScript script;
    script.setSourceCode(code);
    script.setInjectionPoint(when);
    script.setWorldId(QWebEngineScript::ApplicationWorld);
    script.setRunsOnSubFrames(true);
    return script;
}

// A keyboard that comes up takes room from below, perhaps where somebody types.
QWebEngineScript keepTypingInSight() {
    return inEachFrame(QWebEngineScript::DocumentReady, R"(
        let before = innerHeight;
        addEventListener('resize', () => {
            const field = document.activeElement;
            if (innerHeight < before && field?.matches('input, textarea, [contenteditable]'))
                field.scrollIntoViewIfNeeded();
            before = innerHeight;
        });
    )");
}

// Only a frame itself knows that it was clicked. What begins with this sign is said by our script: pages can't read it.
const QString& signOfClicks() {
    static const QString sign = QUuid::createUuid().toString();
    return sign;
}

QWebEngineScript tellClicks() {
    const QString code = "addEventListener('click', () => console.info('%1' + location.href), true)";
    return inEachFrame(QWebEngineScript::DocumentCreation, code.arg(signOfClicks()));
}

// Sites choose theirs by it, and the engine names none: "es-MX,es;q=0.9".
QString languagesOfUser() {
    // No site knows a script and a country, and pages fail at what else systems say, such as "eo-UTF".
    static const QRegularExpression simple("^[a-z]{2,3}(-([A-Z][a-z]{3}|[A-Z]{2}|[0-9]{3}))?$");
    QStringList languages;
    for (const QString& name : QLocale::system().uiLanguages())
        if (name.contains(simple)) languages << name << name.section('-', 0, 0);
    languages.removeDuplicates();
    for (qsizetype i = 1; i < languages.size(); i++)
        languages[i] += ";q=" + QString::number(std::max(1 - i / 10., 0.1));
    return languages.join(',');
}

// It holds the screen up, so whatever needn't be loaded or waited for is left out.
QWebEngineProfile* startEngine(const QString& folder) {
    // The sandbox ends the process rather than work for root.
    if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
    // Pages are drawn by the processor: the window's OpenGL context, if it has one, couldn't see the engine's textures.
    qputenv("QT_QUICK_BACKEND", "software");
    // Pages get copies of a process that has loaded everything. A second such process, for what needs no sandbox, would
    // only compete with it.
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS",
            qgetenv("QTWEBENGINE_CHROMIUM_FLAGS") + " --disable-gpu --no-unsandboxed-zygote");
    // The question whether several threads may draw would load a driver. Without the check that belongs to it, it's not
    // asked.
    const bool wasChecked = !qEnvironmentVariableIsSet("QT_OPENGL_NO_SANITY_CHECK");
    if (wasChecked) qputenv("QT_OPENGL_NO_SANITY_CHECK", "1");
    auto* profile = new QWebEngineProfile("web", qApp);
    if (wasChecked) qunsetenv("QT_OPENGL_NO_SANITY_CHECK");
    profile->setPersistentStoragePath(folder);
    profile->setCachePath(folder + "/cache");
    profile->setHttpAcceptLanguage(languagesOfUser());
    profile->scripts()->insert({keepTypingInSight(), tellClicks()});
    std::setlocale(LC_NUMERIC, "C");  // whatever the engine has made of it, numbers in files keep their point
    return profile;
}

class AskingPage : public QWebEnginePage {
  public:
    AskingPage(QWebEngineProfile* profile, const WebEnginePage::Listener& listener)
        : QWebEnginePage(profile), mayLoad_(listener.mayLoad), clicked_(listener.clicked), asks_(listener.asks) {}

    std::function<void()> appear;  // before it asks; it may have had nothing to show until then

    void listenAgain() { inARow_ = 0; }
    bool hadToEnd() { return std::exchange(inARow_, 0) > mostInARow; }
    bool isGoal(const QUrl& url) const { return url.matches(goal_, QUrl::RemoveUserInfo | QUrl::RemoveFragment); }

  protected:
    bool acceptNavigationRequest(const QUrl& url, NavigationType, bool isPage) override {
        if (isPage) goal_ = url;
        return mayLoad_(url);
    }
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& text, int, const QString&) override {
        if (!text.startsWith(signOfClicks())) return;
        const QUrl frame(text.mid(signOfClicks().size()));
        if (frame.scheme().startsWith(u"http")) clicked_(frame);  // else the page has written it
    }
    void javaScriptAlert(const QUrl& origin, const QString& text) override {
        ask({.site = siteOf(origin), .text = text, .canBeRefused = false});
    }
    bool javaScriptConfirm(const QUrl& origin, const QString& text) override {
        return ask({.site = siteOf(origin), .text = text}).has_value();
    }
    bool javaScriptPrompt(const QUrl& origin, const QString& text, const QString& old, QString* answer) override {
        const std::optional<QString> typed = ask({.site = siteOf(origin), .text = text, .proposal = old});
        *answer = typed.value_or(QString());
        return typed.has_value();
    }

  private:
    QString siteOf(const QUrl& origin) const {
        return (origin.host().isEmpty() ? url() : origin).host(QUrl::FullyEncoded);
    }

    // Nothing else can be done while a page asks. One that doesn't stop, though nobody touches it, is ended.
    std::optional<QString> ask(const WebEnginePage::Question& question) {
        constexpr int pause = 1000;  // milliseconds
        inARow_ = answered_.isValid() && answered_.elapsed() < pause ? inARow_ + 1 : 1;
        const QPointer<AskingPage> alive = this;
        appear();
        const bool isSeen = QWebEngineView::forPage(this)->isVisible();  // else it may go at any time
        const std::optional<QString> answer = isSeen && inARow_ <= mostInARow ? asks_(question) : std::nullopt;
        if (!alive) return {};  // the application has ended meanwhile
        answered_.start();
        const auto process = pid_t(renderProcessPid());
        if (inARow_ > mostInARow && process > 0) kill(process, SIGKILL);
        return answer;
    }

    static constexpr int mostInARow = 5;
    QElapsedTimer answered_;
    int inARow_ = 0;
    const std::function<bool(const QUrl&)> mayLoad_;
    const std::function<void(const QUrl&)> clicked_;
    const decltype(WebEnginePage::Listener::asks) asks_;
    QUrl goal_;  // where the page itself goes, not a frame in it
};

// Hears of fingers on a page, and of keys that are typed into it. The engine changes the widgets below `page` as it
// likes, so all are listened to.
class TouchListener : public QObject {
  public:
    TouchListener(const QWidget& page, std::function<void()> touched, std::function<void()> tapped)
        : page_(page), touched_(std::move(touched)), tapped_(std::move(tapped)) {
        qApp->installEventFilter(this);
    }
    // The engine's own objects come without what the sanitizer would know their type by.
    __attribute__((no_sanitize("vptr"))) bool eventFilter(QObject* watched, QEvent* event) override {
        const QEvent::Type type = event->type();
        const bool comes = type == QEvent::TouchBegin || type == QEvent::MouseButtonPress || type == QEvent::KeyPress;
        const bool leaves = type == QEvent::TouchEnd || type == QEvent::MouseButtonRelease;
        if ((!comes && !leaves) || !watched->isWidgetType()) return false;
        if (!page_.isAncestorOf(static_cast<QWidget*>(watched))) return false;
        if (comes) {
            touched_();
        } else if (const QEventPoint& finger = static_cast<QPointerEvent*>(event)->point(0);
                   (finger.globalPosition() - finger.globalPressPosition()).manhattanLength() < 10) {
            tapped_();
        }
        return false;
    }

  private:
    const QWidget& page_;
    const std::function<void()> touched_, tapped_;
};

// A page that nobody sees is silent and does nothing, but is all there when somebody comes back.
class PageView : public QWebEngineView {
  public:
    explicit PageView(QWidget* parent) : QWebEngineView(parent) {
        // Another site comes in a widget of its own. The keyboard, if the page had it, would go on to whatever is next.
        connect(qApp, &QApplication::focusChanged, this, [this](const QWidget* old, const QWidget* next) {
            if (!old || old->parentWidget() != this || !old->isHidden() || !isVisible()) return;
            QTimer::singleShot(0, this, [=, this] {
                if (QApplication::focusWidget() == next) setFocus();
            });
        });
    }

  protected:
    void hideEvent(QHideEvent* event) override {
        QWebEngineView::hideEvent(event);
        const auto rest = [this] {
            if (!isVisible()) page()->setLifecycleState(QWebEnginePage::LifecycleState::Frozen);
        };
        // It is also hidden for a moment when it moves from one widget to another.
        if (!event->spontaneous()) QTimer::singleShot(0, this, rest);
    }
};

// Whether the window of a widget can be seen, and when it can again.
class Exposure : public QObject {
  public:
    static bool isSeen(const QWidget& widget) {
        const QWindow* window = widget.window()->windowHandle();
        return widget.isVisible() && window && window->isExposed();
    }
    static void wait(const QWidget& widget, QObject* context, std::function<void()> then) {
        if (isSeen(widget)) return then();
        widget.window()->windowHandle()->installEventFilter(new Exposure(context, std::move(then)));
    }
    bool eventFilter(QObject* window, QEvent* event) override {
        if (event->type() != QEvent::Expose || !static_cast<QWindow*>(window)->isExposed()) return false;
        window->removeEventFilter(this);
        QTimer::singleShot(0, this, [this] {
            deleteLater();
            then_();
        });
        return false;
    }

  private:
    Exposure(QObject* context, std::function<void()> then) : QObject(context), then_(std::move(then)) {}
    const std::function<void()> then_;
};

struct Window {
    Window(QWidget* place, QWebEngineProfile* profile, const WebEnginePage::Listener& listener)
        : page(profile, listener), view(place) {
        view.resize(place->size());
        view.setPage(&page);
        view.setContextMenuPolicy(Qt::NoContextMenu);
        page.settings()->setAttribute(QWebEngineSettings::FullScreenSupportEnabled, true);
        // Systems that are short of memory end a page's process. One that causes that by itself isn't tried for ever:
        // it stays away, with its address, until somebody asks for it.
        QObject::connect(&page, &QWebEnginePage::renderProcessTerminated, &context, [this] {
            const bool hadToEnd = page.hadToEnd(), isSeen = Exposure::isSeen(view);
            const bool isTroublesome = isSeen && ended.isValid() && ended.elapsed() < 10'000;
            isSeen ? ended.start() : ended.invalidate();
            QTimer::singleShot(0, &context, [this, hadToEnd, isTroublesome] {
                if (!view.isVisible()) return rest();
                if (hadToEnd) return page.load(QUrl("about:blank"));
                if (!isTroublesome)
                    Exposure::wait(view, &context, [this] { comeBack(); });  // others need the memory now
            });
            if (hadToEnd) emit page.windowCloseRequested();  // going back would lead to it once more
        });
    }

    bool hasPage() const { return page.history()->count() > 0 && page.url().scheme() != u"about"; }
    // Takes no more memory, and loads its page again once it is seen.
    void rest() { page.setLifecycleState(QWebEnginePage::LifecycleState::Discarded); }
    // Loading it anew would lose the place and what was typed. Only a page that isn't seen can rest.
    void comeBack() {
        page.setVisible(false);
        rest();
        page.setVisible(view.isVisible());
    }

    AskingPage page;
    PageView view;
    QElapsedTimer ended;
    QObject context;  // goes first: nobody hears of the page's end
};

// What a tap opens in a window of its own lies over the page, which stays as it was until somebody goes back.
class Windows : public WebEnginePage {
  public:
    Windows(QWidget* parent, QWebEngineProfile* profile, const Listener& listener)
        : listener_(listener),
          profile_(profile),
          place_(parent),
          touches_(
              place_,
              [this] {
                  top().page.listenAgain();
                  listener_.touched();
              },
              listener.tapped) {
        const QWebEngineCookieStore* cookies = profile->cookieStore();
        QObject::connect(cookies, &QWebEngineCookieStore::cookieAdded, &context_, listener.setCookie);
        QObject::connect(cookies, &QWebEngineCookieStore::cookieRemoved, &context_, listener.removedCookie);
        // The request ends by itself, since nobody accepts it.
        QObject::connect(profile, &QWebEngineProfile::downloadRequested, &context_,
                         [this](const QWebEngineDownloadRequest* request) {
                             if (isOurs(request->page()))
                                 listener_.sentFile(request->url(), request->downloadFileName(), request->mimeType());
                         });
        cover(newWindow());
    }

    QWidget* widget() override { return &place_; }
    QUrl url() const override { return top().page.url(); }
    QString userAgent() const override { return profile_->httpUserAgent(); }
    void load(const QUrl& url) override {
        coming_.reset();
        top().page.setLifecycleState(QWebEnginePage::LifecycleState::Active);
        top().page.load(url);
    }
    void reload() override { top().view.reload(); }
    void stop() override {
        coming_.reset();
        top().view.stop();
    }
    bool canGo(int steps) const override {
        const QWebEngineHistory* history = top().page.history();
        return steps < 0 ? history->canGoBack() || windows_.size() > 1 : history->canGoForward();
    }
    void go(int steps) override {
        if (steps > 0) return top().view.forward();
        top().page.history()->canGoBack() ? top().view.back() : uncover();
    }
    void leaveFullScreen() override { top().page.triggerAction(QWebEnginePage::ExitFullScreen); }

  private:
    Window& top() const { return *windows_.back(); }
    bool isOurs(const QWebEnginePage* page) const {
        return (coming_ && page == &coming_->page) ||
               std::ranges::any_of(windows_, [=](const auto& window) { return page == &window->page; });
    }

    std::unique_ptr<Window> newWindow() {
        auto window = std::make_unique<Window>(&place_, profile_, listener_);
        listenTo(*window);
        return window;
    }

    void listenTo(Window& window) {
        const QWebEnginePage* page = &window.page;
        const QObject* context = &window.context;
        const auto isHeard = [this, &window] { return &window == &top() || &window == coming_.get(); };
        QObject::connect(page, &QWebEnginePage::loadStarted, context, [=, this] {
            if (isHeard()) listener_.started();
        });
        window.page.appear = [this, &window] {
            if (&window != coming_.get() || !window.hasPage()) return;
            cover(std::move(coming_));
            listener_.moved();
        };
        QObject::connect(page, &QWebEnginePage::loadProgress, context, window.page.appear);
        QObject::connect(page, &QWebEnginePage::loadFinished, context, [=, this, &window](bool succeeded) {
            if (isHeard()) listener_.finished(succeeded);
            if (&window == coming_.get()) giveUpLater();
        });
        QObject::connect(page, &QWebEnginePage::urlChanged, context, [=, this] {
            if (isHeard()) listener_.moved();
        });
        QObject::connect(page, &QWebEnginePage::fullScreenRequested, context,
                         [this](QWebEngineFullScreenRequest request) {
                             request.accept();
                             const QUrl site = request.origin().host().isEmpty() ? url() : request.origin();
                             listener_.fillsScreen(request.toggleOn(), site.host(QUrl::FullyEncoded));
                         });
        // Nobody waits for the answer: whoever has one loads the page again, with the login in its address.
        QObject::connect(page, &QWebEnginePage::authenticationRequired, context,
                         [this, &window](const QUrl& url, QAuthenticator* login) {
                             *login = {};
                             if (window.page.isGoal(url)) listener_.wantsLogin(url);
                         });
        QObject::connect(page, &QWebEnginePage::newWindowRequested, context,
                         [this, &window](QWebEngineNewWindowRequest& request) {
                             // Taps open windows; pages don't by themselves, nor once they are covered.
                             if (request.isUserInitiated() && &window == &top()) open(request);
                         });
        QObject::connect(page, &QWebEnginePage::windowCloseRequested, context, [this, &window] {
            QTimer::singleShot(0, &context_, [this, closed = &window] {
                if (closed == &top()) uncover();
            });
        });
    }

    void open(QWebEngineNewWindowRequest& request) {
        const QUrl url = request.requestedUrl();
        const bool isUnderWay = coming_ && coming_->page.isLoading() && coming_->page.requestedUrl() == url;
        if (isUnderWay || !listener_.mayLoad(url)) return;
        coming_ = newWindow();
        request.openIn(&coming_->page);
    }

    // A window that only leads to a file never gets a page. Others get theirs from the page that has opened them.
    void giveUpLater() {
        constexpr int patience = 10'000;  // milliseconds
        QTimer::singleShot(patience, &context_, [this, blank = coming_.get()] {
            if (coming_ && blank == coming_.get() && !blank->page.isLoading()) coming_.reset();
        });
    }

    void cover(std::unique_ptr<Window> window) {
        if (!windows_.empty()) leaveFullScreen();
        place_.addWidget(&window->view);
        place_.setCurrentWidget(&window->view);
        place_.setFocusProxy(&window->view);
        windows_.push_back(std::move(window));
        constexpr size_t mostCovered = 2;  // of those that stay as they were: phones have little memory
        if (windows_.size() > mostCovered + 1) windows_[windows_.size() - mostCovered - 2]->rest();
    }

    void uncover() {
        if (windows_.size() < 2) return;
        leaveFullScreen();
        const std::unique_ptr<Window> closed = std::move(windows_.back());
        windows_.pop_back();
        place_.setCurrentWidget(&top().view);
        place_.setFocusProxy(&top().view);
        top().page.isLoading() ? listener_.started() : listener_.finished(false);
    }

    const Listener listener_;
    QWebEngineProfile* const profile_;
    QStackedWidget place_;
    TouchListener touches_;
    std::vector<std::unique_ptr<Window>> windows_;  // the last one is seen
    std::unique_ptr<Window> coming_;                // as long as it has no page yet
    QObject context_;                               // goes first: the listener hears nothing of the pages' end
};

}  // namespace

WebEnginePage* makeWebEnginePage(QWidget* parent, const QString& folder, const WebEnginePage::Listener& listener) {
    static QWebEngineProfile* const profile = startEngine(folder);
    return new Windows(parent, profile, listener);
}
