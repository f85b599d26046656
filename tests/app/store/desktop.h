#pragma once

#include <QDesktopServices>
#include <QObject>
#include <QUrl>

// Catches the links that would be handed to other applications.
class Desktop : public QObject {
    Q_OBJECT
  public:
    Desktop() {
        for (const char* scheme : {"file", "https"}) QDesktopServices::setUrlHandler(scheme, this, "open");
    }
    ~Desktop() override {
        for (const char* scheme : {"file", "https"}) QDesktopServices::unsetUrlHandler(scheme);
    }
    Q_INVOKABLE void open(const QUrl& url) { opened.append(url.toString()); }
    QStringList opened;
};
