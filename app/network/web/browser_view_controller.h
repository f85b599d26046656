#pragma once

#include <QElapsedTimer>
#include <QUrl>

#include "app/network/web/download_permission.h"
#include "app/shell/network_activity.h"
#include "app/shell/pane_view_controller.h"
#include "platform/foundation/keep_awake.h"
#include "platform/ui/delayed_calls.h"

class ActionSheet;
class Alert;
class BrowserBar;
class Label;
class QShortcut;
class TextField;
class WebView;

// The web browser. A link to a film isn't opened as a page: it is offered to be played or downloaded.
class BrowserViewController : public PaneViewController {
    Q_OBJECT
  public:
    BrowserViewController();
    ~BrowserViewController() override;

    WebView* browserView() const { return browserView_; }

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewWillDisappear() override;
    void viewDidDisappear() override;
    void viewDidLayout() override;
    bool keyPressed(QKeyEvent* event) override;

  private:
    void startPageChanged();
    void openStartURL();
    void open(const QString& typed);
    void load(const QUrl& url);
    void giveKeyboardToPage(TextField* from);
    void search();
    void bookmark();
    bool shouldStartLoad(const QUrl& url);
    bool mayAsk();
    QUrl withLogin(QUrl link) const;
    void offer(const QUrl& link, const QString& fileName, bool canBeDownloaded = true);
    void refuse(const QString& fileName, const QString& why);
    void offerToOtherProgram(const QUrl& link);
    void login(const QUrl& url);
    void pageChanged();
    void fillScreen(bool fills);
    void showPage(bool mayCome);
    void showAddress(const QString& address);
    void showHost();
    void showSearch();
    void showHint(const QString& title, const QString& detail);
    QString shownAddress() const;

    QString startURL_;     // to be shown when the pane appears; it follows the pages, and never has a password
    QUrl login_;           // the last address that had one
    QUrl leadingPage_;     // or its frame, from which one gets further; none where the address was typed
    QUrl shownPage_;       // by the address field, unless somebody types there
    bool isUsed_ = false;  // somebody has done something here
    DownloadPermission downloadPermission_;
    BrowserBar* bar_ = nullptr;
    WebView* browserView_ = nullptr;
    Label *hintTitle_ = nullptr, *hintDetail_ = nullptr;  // in place of a blank page
    QPointer<ActionSheet> offer_;
    QPointer<Alert> alert_;
    QElapsedTimer sinceWish_;                       // of a page, to ask something
    std::optional<Qt::WindowStates> windowBefore_;  // while a film on the page fills the screen
    QShortcut* leaveKey_ = nullptr;                 // as long as it does
    std::unique_ptr<KeepAwake> awake_;
    std::optional<NetworkActivity> activity_;
    DelayedCalls delayed_;
};
