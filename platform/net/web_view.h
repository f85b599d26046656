#pragma once

#include <QUrl>
#include <memory>

#include "platform/ui/view.h"

class WebEnginePage;

// Shows web pages. The engine is loaded for the first one that isn't blank, which holds the screen up for a moment.
class WebView : public View {
    Q_OBJECT
  public:
    explicit WebView(QWidget* parent = nullptr);
    ~WebView() override;

    // Asked before each page or frame is loaded, also after a redirection. The page that shows stays if it says no.
    std::function<bool(const QUrl& url)> shouldStartLoad;

    bool load(const QUrl& url);  // false when the web engine isn't installed
    QUrl url() const;            // empty before the first page
    bool isBlank() const;
    bool isLoading() const { return isLoading_; }
    bool canGoBack() const;
    bool canGoForward() const;
    void goBack();
    void goForward();
    void reload();
    void stopLoading();

  signals:
    void changed();                                           // any of the above
    void finished();                                          // a page has come whole
    void sentFile(const QUrl& url, const QString& fileName);  // by the server, in place of a page

  protected:
    void layoutChildren() override;

  private:
    bool makePage();
    void setLoading(bool loading);

    std::unique_ptr<WebEnginePage> page_;
    bool isLoading_ = false;
};
