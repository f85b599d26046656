// What WebView and the plug-in with the web engine know of each other. Main thread.
#pragma once

#include <QNetworkCookie>
#include <QUrl>
#include <functional>
#include <optional>

class QWidget;

class WebEnginePage {
  public:
    struct Question {
        QString site, text;  // both as plain text
        bool canBeRefused = true;
        std::optional<QString> proposal = {};  // for an answer in words
    };
    struct Listener {
        std::function<bool(const QUrl& url)> mayLoad;
        std::function<void()> started;
        std::function<void(bool succeeded)> finished;
        std::function<void()> moved;  // the address or the history has changed
        // What it can't show as a page.
        std::function<void(const QUrl& url, const QString& fileName, const QString& mimeType)> sentFile;
        std::function<void(const QUrl& url)> wantsLogin;  // the page itself; it shows what the server says without one
        std::function<void()> touched;                    // by a finger or a key
        std::function<void()> tapped;                     // by a finger, which has gone again without moving
        std::function<void(const QUrl& frame)> clicked;   // what stands in the page itself, or in a frame of it
        std::function<void(bool fills, const QString& host)> fillsScreen;  // a film of that host, or no longer
        // The page waits until this returns, with nothing for a refusal.
        std::function<std::optional<QString>(const Question& question)> asks;
        std::function<void(const QNetworkCookie&)> setCookie, removedCookie;
    };

    virtual ~WebEnginePage() = default;  // deletes its widget

    virtual QWidget* widget() = 0;
    virtual QUrl url() const = 0;
    virtual QString userAgent() const = 0;  // the name by which servers know the engine
    virtual void load(const QUrl& url) = 0;
    virtual void reload() = 0;
    virtual void stop() = 0;
    virtual bool canGo(int steps) const = 0;  // -1 is back, 1 forward
    virtual void go(int steps) = 0;
    virtual void leaveFullScreen() = 0;  // as if the page had asked for it
};

// Cookies and the cache go into `folder`.
extern "C" Q_DECL_EXPORT WebEnginePage* makeWebEnginePage(QWidget* parent, const QString& folder,
                                                          const WebEnginePage::Listener& listener);
