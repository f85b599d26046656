// The plug-in with the web engine, which is too heavy to be loaded at every start.
#include <signal.h>
#include <unistd.h>

#include <QAuthenticator>
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QHideEvent>
#include <QPointer>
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
#include <clocale>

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
    profile->scripts()->insert({keepTypingInSight(), tellClicks()});
    std::setlocale(LC_NUMERIC, "C");  // whatever the engine has made of it, numbers in files keep their point
    return profile;
}

class AskingPage : public QWebEnginePage {
  public:
    AskingPage(QWebEngineProfile* profile, const WebEnginePage::Listener& listener)
        : QWebEnginePage(profile), mayLoad_(listener.mayLoad), clicked_(listener.clicked) {}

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
        ask([&] { return QWebEnginePage::javaScriptAlert(origin, text), true; });
    }
    bool javaScriptConfirm(const QUrl& origin, const QString& text) override {
        return ask([&] { return QWebEnginePage::javaScriptConfirm(origin, text); });
    }
    bool javaScriptPrompt(const QUrl& origin, const QString& text, const QString& old, QString* answer) override {
        return ask([&] { return QWebEnginePage::javaScriptPrompt(origin, text, old, answer); });
    }

  private:
    // Nothing else can be done while a page asks. One that doesn't stop, though nobody touches it, is ended.
    template <class Question>
    bool ask(Question question) {
        constexpr int pause = 1000;  // milliseconds
        inARow_ = answered_.isValid() && answered_.elapsed() < pause ? inARow_ + 1 : 1;
        const QPointer<AskingPage> alive = this;
        const bool answer = inARow_ <= mostInARow && question();
        if (!alive) return false;  // the application has ended meanwhile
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
    bool eventFilter(QObject* watched, QEvent* event) override {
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
    using QWebEngineView::QWebEngineView;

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

class Page : public WebEnginePage {
  public:
    Page(QWidget* parent, QWebEngineProfile* profile, const Listener& listener)
        : page_(profile, listener),
          view_(parent),
          touches_(
              view_,
              [this, touched = listener.touched] {
                  page_.listenAgain();
                  touched();
              },
              listener.tapped) {
        view_.setPage(&page_);
        view_.setContextMenuPolicy(Qt::NoContextMenu);
        page_.settings()->setAttribute(QWebEngineSettings::FullScreenSupportEnabled, true);
        QObject::connect(&page_, &QWebEnginePage::fullScreenRequested, &context_,
                         [this, fillsScreen = listener.fillsScreen](QWebEngineFullScreenRequest request) {
                             request.accept();
                             const QUrl site = request.origin().host().isEmpty() ? url() : request.origin();
                             fillsScreen(request.toggleOn(), site.host(QUrl::FullyEncoded));
                         });
        QObject::connect(&page_, &QWebEnginePage::loadStarted, &context_, listener.started);
        QObject::connect(&page_, &QWebEnginePage::loadFinished, &context_, listener.finished);
        QObject::connect(&page_, &QWebEnginePage::urlChanged, &context_, listener.moved);
        const QWebEngineCookieStore* cookies = profile->cookieStore();
        QObject::connect(cookies, &QWebEngineCookieStore::cookieAdded, &context_, listener.setCookie);
        QObject::connect(cookies, &QWebEngineCookieStore::cookieRemoved, &context_, listener.removedCookie);
        // The request ends by itself, since nobody accepts it.
        QObject::connect(profile, &QWebEngineProfile::downloadRequested, &context_,
                         [this, sentFile = listener.sentFile](const QWebEngineDownloadRequest* request) {
                             if (request->page() == &page_)
                                 sentFile(request->url(), request->downloadFileName(), request->mimeType());
                         });
        // Nobody waits for the answer: whoever has one loads the page again, with the login in its address.
        QObject::connect(&page_, &QWebEnginePage::authenticationRequired, &context_,
                         [this, wantsLogin = listener.wantsLogin](const QUrl& url, QAuthenticator* login) {
                             *login = {};
                             if (page_.isGoal(url)) wantsLogin(url);
                         });
        // Systems that are short of memory end a page's process. One that causes that by itself isn't tried for ever.
        QObject::connect(&page_, &QWebEnginePage::renderProcessTerminated, &context_, [this] {
            const bool isTroublesome = ended_.isValid() && ended_.elapsed() < 10'000;
            ended_.start();
            const QUrl next = page_.hadToEnd() || isTroublesome ? QUrl("about:blank") : page_.url();
            QTimer::singleShot(0, &context_, [this, next] { page_.load(next); });
        });
        // There is one window. It follows the links that were tapped, not those that a page opens by itself.
        QObject::connect(&page_, &QWebEnginePage::newWindowRequested, &context_,
                         [this](QWebEngineNewWindowRequest& request) {
                             const QUrl url = request.requestedUrl();
                             if (request.isUserInitiated() && url.scheme().startsWith(u"http")) load(url);
                         });
    }

    QWidget* widget() override { return &view_; }
    QUrl url() const override { return page_.url(); }
    QString userAgent() const override { return page_.profile()->httpUserAgent(); }
    void load(const QUrl& url) override {
        page_.setLifecycleState(QWebEnginePage::LifecycleState::Active);
        page_.load(url);
    }
    void reload() override { view_.reload(); }
    void stop() override { view_.stop(); }
    bool canGo(int steps) const override {
        return steps < 0 ? page_.history()->canGoBack() : page_.history()->canGoForward();
    }
    void go(int steps) override { steps < 0 ? view_.back() : view_.forward(); }
    void leaveFullScreen() override { page_.triggerAction(QWebEnginePage::ExitFullScreen); }

  private:
    AskingPage page_;
    PageView view_;
    TouchListener touches_;
    QElapsedTimer ended_;
    QObject context_;  // goes first: the listener hears nothing of the page's end
};

}  // namespace

WebEnginePage* makeWebEnginePage(QWidget* parent, const QString& folder, const WebEnginePage::Listener& listener) {
    static QWebEngineProfile* const profile = startEngine(folder);
    return new Page(parent, profile, listener);
}
