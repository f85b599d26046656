#pragma once

#include <QUrl>
#include <memory>

#include "platform/net/web_engine/web_engine.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/view.h"

// Shows web pages. The engine is loaded for the first one that isn't blank: most of that happens in the background, but
// it still holds the screen up for a moment when it starts.
class WebView : public View {
    Q_OBJECT
  public:
    explicit WebView(QWidget* parent = nullptr);
    ~WebView() override;

    // Asked before each page or frame is loaded, also after a redirection. The page that shows stays if it says no.
    std::function<bool(const QUrl& url)> shouldStartLoad;

    void load(const QUrl& url);
    QUrl url() const;           // empty before the first page
    QString userAgent() const;  // the name by which servers know the browser; empty before the first page
    bool isBlank() const;
    bool isLoading() const { return isLoading_; }
    bool canGoBack() const;
    bool canGoForward() const;
    void goBack();
    void goForward();
    void reload();
    void stopLoading();
    void leaveFullScreen();

  signals:
    void changed();                    // any of the above
    void finished();                   // a page has come whole
    void failed();                     // the web engine isn't installed
    void wantsLogin(const QUrl& url);  // load it again with a user name and a password in it
    void touched();                    // the page, by a finger or a key
    void clicked(const QUrl& frame);   // what stands there: in the page itself, or in a frame of it
    // The page wants this view to do so, to show what is of that host; or no longer.
    void fillsScreen(bool fills, const QString& host);
    // In place of a page.
    void sentFile(const QUrl& url, const QString& fileName, const QString& mimeType);

  protected:
    void layoutChildren() override;

  private:
    void start(decltype(&makeWebEnginePage) make);
    void setLoading(bool loading);
    void followTyping();
    std::optional<QString> ask(const WebEnginePage::Question& question);

    std::unique_ptr<WebEnginePage> page_;
    QUrl awaited_;  // while the engine is being loaded
    bool isLoading_ = false;
    bool isTapped_ = false, isTypedInto_ = false;
    DelayedCalls typing_;
};
