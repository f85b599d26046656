#include "app/network/web/browser_view_controller.h"

#include <QDeadlineTimer>
#include <QDesktopServices>
#include <QFileInfo>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeDatabase>
#include <QRegularExpression>
#include <QShortcut>
#include <algorithm>

#include "app/data/file_kinds.h"
#include "app/data/passwords.h"
#include "app/data/settings_store.h"
#include "app/network/downloads/download_queue.h"
#include "app/network/downloads/http_download.h"
#include "app/network/login_alert.h"
#include "app/network/web/bookmark_view_controller.h"
#include "app/network/web/browser_bar.h"
#include "app/network/web/media_links.h"
#include "app/network/web/play_address.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/net/web_view.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr QLatin1StringView blankPage("about:blank");

// A page mustn't lead the player to the files of this device, or to its other protocols.
bool isOnServer(const QString& address) {
    return std::ranges::any_of(
        std::initializer_list<const char*>{"http", "https", "ftp", "rtsp", "rtmp", "mms"},
        [&](const QString& scheme) { return address.startsWith(scheme + "://", Qt::CaseInsensitive); });
}

// The web engine has the desktop open all else.
bool isForWebEngine(const QUrl& url) {
    return QStringList{"http", "https", "about", "data", "blob", "file"}.contains(url.scheme());
}

// The web engine shows what it can itself, so these may be more than those that are told by their addresses.
bool isForPlayer(const QString& fileName) {
    const bool isPlaylist =
        QStringList{"m3u8", "mpd", "pls", "ram", "wax", "wvx"}.contains(QFileInfo(fileName).suffix());
    return isPlaylist || leadsToMedia(fileName) || FileKinds::isFilmName(fileName) ||
           FileKinds::isMusicName(fileName) || FileKinds::isSubtitleName(fileName);
}

// It only names the pieces of a film, which stay on the server.
bool isListOfPieces(const QString& fileName, const QString& mimeType) {
    return fileName.endsWith(".m3u8", Qt::CaseInsensitive) || fileName.endsWith(".mpd", Qt::CaseInsensitive) ||
           mimeType == u"application/vnd.apple.mpegurl";
}

// "download.php" may be a film too: then the server tells its kind.
QString withEnding(const QString& fileName, const QString& mimeType) {
    if (isForPlayer(fileName)) return fileName;
    for (const QString& ending : QMimeDatabase().mimeTypeForName(mimeType).suffixes()) {
        if (const QString name = fileName + u'.' + ending; isForPlayer(name)) return name;
    }
    return fileName;
}

QString completed(const QString& text) {
    const QString typed = text.trimmed();  // keyboards leave a space behind what they complete
    if (typed.isEmpty() || typed == blankPage) return blankPage;
    return isOnServer(typed) ? typed : "http://" + typed;
}

}  // namespace

BrowserViewController::BrowserViewController() : startURL_(SettingsStore::text("BrowserStartPage")) {
    setTitle(localized("Web Browser"));
    setHidesNavigationBar(true);
}

BrowserViewController::~BrowserViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    delete browserView_;  // while there still is somebody for it to ask
    if (offer_) offer_->dismiss();
}

void BrowserViewController::viewDidLoad() {
    browserView_ = new WebView(view());
    browserView_->shouldStartLoad = [this](const QUrl& url) { return shouldStartLoad(url); };
    connect(browserView_, &WebView::changed, this, &BrowserViewController::pageChanged);
    connect(browserView_, &WebView::finished, this, [this] {
        startURL_ = shownAddress();
        leadingPage_ = browserView_->url();
    });

    connect(browserView_, &WebView::failed, this, [this] {
        showHint(localized("Web pages can't be shown"),
                 localized("They need Qt WebEngine, which isn't installed. The address of a film works without it."));
    });

    connect(browserView_, &WebView::sentFile, this,
            [this](const QUrl& url, const QString& fileName, const QString& mimeType) {
                const QString name = withEnding(fileName, mimeType);
                if (!isForPlayer(name))
                    refuse(fileName, localized("Only films, music and subtitles can be played or downloaded here."));
                else if (url.scheme().startsWith(u"http"))
                    offer(url, name, !isListOfPieces(name, mimeType));
                else  // the page has made it by itself
                    refuse(fileName, localized(FailureCode::badAddress));
            });

    connect(browserView_, &WebView::wantsLogin, this, &BrowserViewController::login);
    connect(browserView_, &WebView::fillsScreen, this, [this](bool fills, const QString& host) {
        fillScreen(fills);
        if (fills) showNotice(localized("%1\nfills the screen").arg(host), "web");  // it may look like any other
    });
    connect(browserView_, &WebView::touched, this, [this] {
        isUsed_ = true;
        sinceWish_.invalidate();
        leadingPage_ = browserView_->url();
    });
    connect(browserView_, &WebView::clicked, this, [this](const QUrl& frame) { leadingPage_ = frame; });
    // Pages give back the keys that they have no use for, but never this one.
    leaveKey_ = new QShortcut(QKeySequence(Qt::Key_Escape), browserView_, browserView_, &WebView::leaveFullScreen,
                              Qt::WidgetWithChildrenShortcut);
    leaveKey_->setEnabled(false);

    bar_ = new BrowserBar(view());
    connect(bar_->backButton, &Button::tapped, browserView_, &WebView::goBack);
    connect(bar_->forwardButton, &Button::tapped, browserView_, &WebView::goForward);
    connect(bar_->refreshButton, &Button::tapped, browserView_, &WebView::reload);
    connect(bar_->bookmarkButton, &Button::tapped, this, &BrowserViewController::bookmark);
    connect(bar_->searchField, &TextField::returned, this, &BrowserViewController::search);
    for (TextField* field : {bar_->urlField, bar_->searchField})
        connect(field, &TextField::edited, this, [this] { isUsed_ = true; });
    connect(bar_->urlField, &TextField::ended, browserView_, [this] {
        showPage(true);
        // Who looks an address up in another window comes back to what was selected.
        if (view()->isActiveWindow()) showHost();
    });
    connect(bar_->urlField, &TextField::returned, this, [this] {
        const QString typed = bar_->urlField->text().trimmed();
        giveKeyboardToPage(bar_->urlField);
        bar_->urlField->setText(typed);
        showHost();  // the page may never come, and its address stay as it was typed
        open(typed);
    });

    hintTitle_ = new Label({}, TextStyle::Title, view());
    hintDetail_ = new Label({}, TextStyle::Detail, view());
    hintDetail_->setFont(themeFont(15));  // as in empty lists
    hintDetail_->setColor(ColorRole::Secondary);
    hintDetail_->setLines(0);
    for (Label* label : {hintTitle_, hintDetail_}) label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    showHint(localized("Web Browser"), localized("Type an address above. Links to films can be played or downloaded."));
    pageChanged();

    showSearch();
    auto& notices = NotificationCenter::defaultCenter();
    notices.addObserver(this, SettingsStore::noticeOf("BrowserSearchAddress"),
                        [this](const Notification&) { showSearch(); });
    notices.addObserver(this, SettingsStore::noticeOf("BrowserStartPage"),
                        [this](const Notification&) { startPageChanged(); });
}

void BrowserViewController::viewWillAppear() {
    browserView_->setVisible(!browserView_->isBlank());
    delayed_.after(0, "start", [this] { openStartURL(); });  // the pane is drawn before the web engine is loaded
}

void BrowserViewController::viewWillDisappear() {
    delayed_.cancel("start");
    if (windowBefore_) browserView_->leaveFullScreen();
    fillScreen(false);
    browserView_->stopLoading();
    if (!browserView_->isBlank()) startURL_ = shownAddress();  // pages also move without being loaded
    activity_.reset();
}

// Nobody can silence a page that a film covers.
void BrowserViewController::viewDidDisappear() {
    browserView_->hide();
}

void BrowserViewController::viewDidLayout() {
    if (windowBefore_) return browserView_->setGeometry(AppWindow::main()->rect());
    const int width = view()->width(), top = bar_->heightForWidth(width), height = view()->height() - top;
    bar_->setGeometry(0, 0, width, top);
    browserView_->setGeometry(0, top, width, height);
    const int hintWidth = std::min(width - 2 * measure::margin, 320), hintTop = top + height * 2 / 5;
    hintTitle_->setGeometry((width - hintWidth) / 2, hintTop, hintWidth, 28);
    hintDetail_->setGeometry((width - hintWidth) / 2, hintTop + 28, hintWidth, 80);
}

bool BrowserViewController::keyPressed(QKeyEvent* event) {
    if (event->key() != Qt::Key_Escape || !windowBefore_) return false;
    browserView_->leaveFullScreen();
    return true;
}

// The page covers all of the window, and the window all of the screen.
void BrowserViewController::fillScreen(bool fills) {
    if (fills == windowBefore_.has_value()) return;
    AppWindow* window = AppWindow::main();
    const QPointer<QWidget> focus = window->focusWidget();
    browserView_->setParent(fills ? static_cast<QWidget*>(window) : view());
    browserView_->show();
    if (fills) {
        windowBefore_ = window->windowState();
        window->setWindowState(*windowBefore_ | Qt::WindowFullScreen);
        awake_ = std::make_unique<KeepAwake>(localized("Playing a film"));
    } else {
        window->setWindowState(*std::exchange(windowBefore_, {}));
        awake_.reset();
    }
    leaveKey_->setEnabled(fills);
    if (focus && browserView_->isAncestorOf(focus)) focus->setFocus();
    viewDidLayout();
}

// Going somewhere

// Whoever has got further keeps his page, and what he has typed.
void BrowserViewController::startPageChanged() {
    const bool isEmpty = browserView_->isBlank() && bar_->urlField->text().isEmpty();
    if (isUsed_ && !isEmpty) return;
    startURL_ = SettingsStore::text("BrowserStartPage");
    if (isVisible()) openStartURL();
}

void BrowserViewController::openStartURL() {
    if (startURL_ == shownAddress()) return;
    showAddress(completed(startURL_));
    open(startURL_);
}

void BrowserViewController::open(const QString& typed) {
    Passwords::putInto(completed(typed), this, [this](const QString& address) {
        Passwords::takeFrom(address);  // for a bookmark of this page
        load(QUrl(address));
    });
}

void BrowserViewController::load(const QUrl& url) {
    sinceWish_.invalidate();
    if (!url.isValid()) return (new Alert({}, localized(FailureCode::badAddress), {localized("OK")}))->show();
    if (!url.userInfo().isEmpty()) login_ = url;
    leadingPage_.clear();
    if (shouldStartLoad(url)) browserView_->load(url);
}

void BrowserViewController::login(const QUrl& url) {
    if (!mayAsk()) return;
    alert_ = askForLogin(this, url.host(), localized(FailureCode::loginNeeded), url.userName(),
                         [this, url](const Login& login) {
                             QUrl whole = url;
                             whole.setUserName(login.user);
                             whole.setPassword(login.password);
                             open(whole.toString(QUrl::FullyEncoded));
                         });
}

// The first page takes it only once it is there. Nobody has it until then: from a field it would be taken again, even
// while somebody types there.
void BrowserViewController::giveKeyboardToPage(TextField* from) {
    from->endEditing();
    browserView_->setFocus();
}

void BrowserViewController::search() {
    const QString terms = bar_->searchField->text().trimmed();
    if (terms.isEmpty()) return;
    giveKeyboardToPage(bar_->searchField);
    const QString engine = completed(SettingsStore::text("BrowserSearchAddress"));
    const QString words = QString::fromLatin1(QUrl::toPercentEncoding(terms));
    const QString address = engine.contains("%s")  // as other browsers have it
                                ? QString(engine).replace("%s", words)
                                : engine + (engine.contains(u'?') ? "&q=" : "?q=") + QString(words).replace("%20", "+");
    showAddress(address);
    load(QUrl(address));
}

void BrowserViewController::bookmark() {
    isUsed_ = true;
    if (!shownAddress().isEmpty()) startURL_ = shownAddress();
    auto* bookmarks = new BookmarkViewController(startURL_);
    auto* popover = new Popover(new NavigationController(bookmarks), this);
    connect(popover, &Popover::closed, popover, &QObject::deleteLater);
    connect(bookmarks, &BookmarkViewController::chosen, this, [this, popover](const QString& address) {
        startURL_ = address;
        popover->dismiss();
        openStartURL();
    });
    popover->present(bar_->bookmarkButton);
}

// Links to films

bool BrowserViewController::shouldStartLoad(const QUrl& url) {
    const QString address = url.toString(QUrl::FullyEncoded);
    const bool isFilm = isOnServer(address) && leadsToMedia(address);
    if (!isFilm && isForWebEngine(url)) return true;
    isFilm ? offer(url, url.fileName()) : offerToOtherProgram(url);
    return false;
}

// While one question shows, nothing else can be done. A page that goes on and on isn't listened to until it rests, or
// there would be no way to leave it.
bool BrowserViewController::mayAsk() {
    constexpr int rest = 1000;  // milliseconds
    const bool isInsistent = sinceWish_.isValid() && sinceWish_.elapsed() < rest;
    sinceWish_.start();
    return isVisible() && !isInsistent && !(offer_ && offer_->isVisible()) && !alert_;
}

// What a server has a login for, it has one for its films too; but a redirection leaves it behind.
QUrl BrowserViewController::withLogin(QUrl link) const {
    const auto serverOf = [](const QUrl& url) { return url.adjusted(QUrl::RemoveUserInfo).authority(); };
    if (!link.userInfo().isEmpty() || link.scheme() != login_.scheme() || serverOf(link) != serverOf(login_))
        return link;
    link.setUserName(login_.userName(QUrl::FullyDecoded));
    link.setPassword(login_.password(QUrl::FullyDecoded));
    return link;
}

void BrowserViewController::offer(const QUrl& link, const QString& fileName, bool canBeDownloaded) {
    if (!mayAsk()) return;
    const QUrl movieUrl = withLogin(link), page = leadingPage_;
    const QString address = movieUrl.toString(QUrl::FullyEncoded);
    QStringList buttons{localized("Play the file")};
    if (canBeDownloaded && movieUrl.scheme().startsWith(u"http") && downloadPermission_.offers(address))
        buttons.append(localized("Download the file"));
    const int cancel = int(buttons.size());
    offer_ = new ActionSheet({}, buttons << localized("Cancel"), cancel);
    connect(offer_, &ActionSheet::chosen, browserView_, [=, this](int button) {
        pageChanged();  // none has come for an address that was typed
        if (button == cancel) return;
        if (button == 0) return playAddress(address, page, fileName);
        DownloadRequest download = downloadOfLink(movieUrl, page);
        download.name = fileName;
        download.record.userAgent = browserView_->userAgent();
        DownloadQueue::shared().add(download);
        showNotice(localized("Added to queue"));
    });
    offer_->show(bar_->urlField);
}

void BrowserViewController::offerToOtherProgram(const QUrl& link) {
    if (!mayAsk()) return;
    constexpr int longest = 200;  // so that nobody has to scroll to the buttons
    alert_ = new Alert(localized("Open in another application?"), link.toString(QUrl::FullyEncoded).left(longest),
                       {localized("Cancel"), localized("Open")});
    constexpr int reaction = 500;  // milliseconds; a quicker tap was meant for the page
    connect(alert_, &Alert::answered, this, [link, isMeant = QDeadlineTimer(reaction)](int button) {
        if (button == 1 && isMeant.hasExpired()) QDesktopServices::openUrl(link);
    });
    alert_->show();
}

void BrowserViewController::refuse(const QString& fileName, const QString& why) {
    if (!mayAsk()) return;
    alert_ = new Alert(fileName, why, {localized("OK")});
    alert_->show();
}

// What is shown

void BrowserViewController::pageChanged() {
    const bool isLoading = browserView_->isLoading(), isBlank = browserView_->isBlank();
    if (isLoading != activity_.has_value()) isLoading ? void(activity_.emplace()) : activity_.reset();
    bar_->setLoading(isLoading);
    bar_->backButton->setEnabled(browserView_->canGoBack());
    bar_->forwardButton->setEnabled(browserView_->canGoForward());
    bar_->refreshButton->setEnabled(!isBlank);
    browserView_->setVisible(!isBlank && isVisible());
    for (Label* label : {hintTitle_, hintDetail_}) label->setVisible(isBlank && !isLoading);
    showPage(isLoading || isBlank);
}

// The address of the page that is there, as soon as it is. What was typed stays while its page may still come.
void BrowserViewController::showPage(bool mayCome) {
    const QUrl page = browserView_->url();
    if (bar_->urlField->isEditing() || (mayCome && page == shownPage_)) return;
    shownPage_ = page;
    showAddress(shownAddress());
}

void BrowserViewController::showAddress(const QString& address) {
    // A login may look like the name of a site.
    const QUrl url(address);
    const QString shown = url.userInfo().isEmpty() ? address : url.toString(QUrl::FullyEncoded | QUrl::RemoveUserInfo);
    bar_->urlField->setText(address == blankPage ? QString() : shown);
    showHost();
}

// Its end tells whose page it is, and counts most where there is no room for the whole address.
void BrowserViewController::showHost() {
    static const QRegularExpression upToHost("^([a-z]+://)?[^:/?#]*");
    QLineEdit* input = bar_->urlField->input();
    input->setCursorPosition(0);
    input->grab({0, 0, 1, 1});  // it scrolls no further than it must, beginning where it was drawn last
    input->setCursorPosition(int(upToHost.match(input->text()).capturedLength()));
}

void BrowserViewController::showSearch() {
    bar_->setHasSearch(!SettingsStore::text("BrowserSearchAddress").isEmpty());
    viewDidLayout();
}

void BrowserViewController::showHint(const QString& title, const QString& detail) {
    hintTitle_->setText(title);
    hintDetail_->setText(detail);
}

QString BrowserViewController::shownAddress() const {
    return browserView_->url().toString(QUrl::FullyEncoded | QUrl::RemovePassword);
}
