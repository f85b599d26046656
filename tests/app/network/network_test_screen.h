// The whole application, and what its network tests share.
#pragma once

#include "app/network/downloads/download_queue.h"
#include "platform/ui/alert.h"
#include "platform/ui/card_layer.h"
#include "tests/app/library/library_test_screen.h"

class NetworkTestScreen : public LibraryTestScreen {
  protected:
    static bool waitFor(const std::function<bool()>& condition) { return touch::waitFor(condition, 60'000); }

    static QByteArray contentOf(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "(missing)";
    }
    // All of our stores, one after the other.
    QByteArray stores() const {
        QByteArray all;
        for (const QFileInfo& file : QDir(root).entryInfoList({".*.plist"}, QDir::Files | QDir::Hidden))
            all += contentOf(file.filePath());
        return all;
    }

    static QWidget* alert() {
        for (OverlayLayer* layer : OverlayLayer::layersIn(app->window())) {
            if (layer->level() == OverlayLayer::Level::Alert && !layer->isClosing()) return layer;
        }
        return nullptr;
    }
    static std::string textsIn(QWidget* view) {
        touch::settle();
        QStringList texts;
        for (Label* label : view->findChildren<Label*>()) {
            if (label->isVisible() && !label->text().isEmpty()) texts.append(label->text());
        }
        return texts.join(" | ").toStdString();
    }
    // What the alert says; it is closed afterwards.
    static std::string closeAlert() {
        if (!alert()) return "no alert";
        const std::string texts = textsIn(alert());
        tap(alert(), "OK");
        return texts;
    }
};
