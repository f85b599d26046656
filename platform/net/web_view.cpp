#include "platform/net/web_view.h"

#include <dlfcn.h>

#include <QApplication>
#include <QEventLoop>
#include <QFile>
#include <QInputMethod>
#include <QInputMethodQueryEvent>
#include <QOpenGLContext>

#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/net/web_cookies.h"
#include "platform/ui/controls/screen_keyboard.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/touch/touch_router.h"

// Exported by QtGui, and declared in its private headers only.
QOpenGLContext* qt_gl_global_share_context();
void qt_gl_set_global_share_context(QOpenGLContext* context);

namespace {

// The web engine crashes without a context that all share, though it draws without. An empty one will do, and loads no
// driver. Some releases of Qt make one as soon as they are loaded, and end the program if that's not on the main
// thread.
void shareContext() {
    if (!qt_gl_global_share_context()) qt_gl_set_global_share_context(new QOpenGLContext);
}

// Beside this program where it was built, else where it was installed with it.
decltype(&makeWebEnginePage) loadPlugIn() {
    for (const char* place : {".", VESMIRA_LIBEXEC_FROM_BIN}) {
        const QString path = QCoreApplication::applicationDirPath() + u'/' + place + "/vesmira-web.so";
        if (void* plugIn = dlopen(QFile::encodeName(path).constData(), RTLD_LAZY | RTLD_LOCAL))
            return reinterpret_cast<decltype(&makeWebEnginePage)>(dlsym(plugIn, "makeWebEnginePage"));
    }
    return nullptr;
}

bool isBlankPage(const QUrl& url) {
    return url.isEmpty() || url == QUrl("about:blank");
}

}  // namespace

WebView::WebView(QWidget* parent) : View(parent) {}

WebView::~WebView() {
    WebCookies::store();
}

void WebView::start(decltype(&makeWebEnginePage) make) {
    const QUrl url = std::exchange(awaited_, {});
    if (url.isEmpty()) return;  // nobody waits any more
    if (!make) {
        setLoading(false);
        return emit failed();
    }
    constexpr int settling = 100;  // until Qt knows whether a field of the page has the cursor
    const auto follow = [this] { typing_.after(settling, "keyboard", [this] { followTyping(); }); };
    connect(QGuiApplication::inputMethod(), &QInputMethod::cursorRectangleChanged, this, follow);
    connect(qApp, &QGuiApplication::focusObjectChanged, this, follow);
    const WebEnginePage::Listener listener{
        .mayLoad = [this](const QUrl& url) { return !shouldStartLoad || shouldStartLoad(url); },
        .started = [this] { setLoading(true); },
        .finished =
            [this](bool succeeded) {
                setLoading(false);
                WebCookies::store();
                if (succeeded) emit finished();
            },
        .moved = [this] { emit changed(); },
        .sentFile = [this](const QUrl& url, const QString& fileName,
                           const QString& mimeType) { emit sentFile(url, fileName, mimeType); },
        .wantsLogin = [this](const QUrl& url) { emit wantsLogin(url); },
        .touched = [this] { emit touched(); },
        .tapped =
            [this, follow] {
                TouchRouter::instance().setUsesKeyboard(false);
                isTapped_ = true;
                follow();
            },
        .clicked = [this](const QUrl& frame) { emit clicked(frame); },
        .fillsScreen = [this](bool fills, const QString& host) { emit fillsScreen(fills, host); },
        .asks = [this](const WebEnginePage::Question& question) { return ask(question); },
        .setCookie = WebCookies::keep,
        .removedCookie = WebCookies::forget};
    page_.reset(make(this, Paths::caches() + "/web", listener));
    page_->widget()->setGeometry(rect());
    page_->widget()->show();
    setFocusProxy(page_->widget());
    page_->load(url);
}

// The engine asks for a keyboard as Qt does, which phones don't hear.
void WebView::followTyping() {
    QInputMethodQueryEvent query(Qt::ImEnabled);
    if (QObject* focus = QGuiApplication::focusObject()) QCoreApplication::sendEvent(focus, &query);
    const bool takesText = query.value(Qt::ImEnabled).toBool();
    const bool wasTypedInto = std::exchange(isTypedInto_, takesText && isAncestorOf(QApplication::focusWidget()));
    if (isTypedInto_ && std::exchange(isTapped_, false)) ScreenKeyboard::show();
    if (wasTypedInto && !takesText) ScreenKeyboard::hide();
}

// The engine has called and waits in here, while all else goes on. Its page must stay until then, as it does where
// nobody can get past the question.
std::optional<QString> WebView::ask(const WebEnginePage::Question& question) {
    if (OverlayLayer::isCovered(this)) return {};  // a film, or a question of our own, isn't disturbed
    constexpr int longest = 2000;                  // pages may say anything
    QStringList buttons{localized("OK")};
    if (question.canBeRefused) buttons.prepend(localized("Cancel"));
    const QPointer<Alert> alert = new Alert(question.site, question.text.left(longest), buttons);
    TextField* field = question.proposal ? alert->addField({}) : nullptr;
    if (field) {
        field->setAccessibleName(alert->message());
        field->setText(*question.proposal);
    }
    std::optional<QString> answer;
    QEventLoop waiting;
    connect(alert, &Alert::answered, &waiting, [&, yes = int(buttons.size()) - 1](int button) {
        if (button == yes) answer = alert->fieldText(0);
    });
    connect(alert, &Alert::closed, &waiting, &QEventLoop::quit);
    connect(alert, &QObject::destroyed, &waiting, &QEventLoop::quit);
    alert->show(this);
    if (field) field->selectAll();
    waiting.exec();
    if (alert) alert->dismiss();
    return answer;
}

void WebView::load(const QUrl& url) {
    isTapped_ = false;  // the page that comes, which may choose a field by itself
    if (page_) return page_->load(url);
    if (isBlankPage(url)) return stopLoading();
    const bool isUnderWay = !std::exchange(awaited_, url).isEmpty();
    if (isUnderWay) return;
    setLoading(true);
    shareContext();
    runInBackground(this, loadPlugIn, [this](auto make) { start(make); });
}

void WebView::setLoading(bool loading) {
    isLoading_ = loading;
    emit changed();
}

QUrl WebView::url() const {
    return page_ ? page_->url() : QUrl();
}

QString WebView::userAgent() const {
    return page_ ? page_->userAgent() : QString();
}

bool WebView::isBlank() const {
    return isBlankPage(url());
}

bool WebView::canGoBack() const {
    return page_ && page_->canGo(-1);
}

bool WebView::canGoForward() const {
    return page_ && page_->canGo(1);
}

void WebView::goBack() {
    if (page_) page_->go(-1);
}

void WebView::goForward() {
    if (page_) page_->go(1);
}

void WebView::reload() {
    if (page_) page_->reload();
}

void WebView::stopLoading() {
    if (page_ && isLoading_) page_->stop();
    if (page_ || awaited_.isEmpty()) return;
    awaited_.clear();
    setLoading(false);
}

void WebView::leaveFullScreen() {
    if (page_) page_->leaveFullScreen();
}

void WebView::layoutChildren() {
    if (page_) page_->widget()->setGeometry(rect());
}
