// The whole application, and what its network tests share.
#pragma once

#include "app/data/smb_state.h"
#include "app/network/downloads/download_queue.h"
#include "app/network/remote_folder_view_controller.h"
#include "app/network/sources_view_controller.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/card_layer.h"
#include "tests/app/library/library_test_screen.h"

class NetworkTestScreen : public LibraryTestScreen {
  protected:
    static bool waitFor(const std::function<bool()>& condition) { return touch::waitFor(condition); }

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
        tap(alert(), alert()->findChild<TextField*>() ? "Cancel" : "OK");
        return texts;
    }

    // Types into the fields with these names.
    static void fill(QWidget* form, const QMap<QString, QString>& texts) {
        for (TextField* field : form->findChildren<TextField*>()) {
            if (!texts.contains(field->accessibleName())) continue;
            field->setText(texts[field->accessibleName()]);
            emit field->edited(field->text());
        }
    }

    void openSources() {
        openMenu("Sources");
        sources = qobject_cast<SourcesViewController*>(screens().panesController()->panes().first()->top());
        waitFor([] { return !SmbState::isLoading; });
    }
    static RemoteFolderViewController* browser() { return top<RemoteFolderViewController>(); }
    // The status line and the rows of the last pane, once its folder has been listed.
    static std::string listing() {
        if (!waitFor([] { return browser() && !browser()->isListing() && !browser()->isReading(); }))
            return "no listing";
        const std::string status = browser()->status().toStdString();
        if (textsIn(browser()->table()).find(status) == std::string::npos) return "another status is shown";
        return status + ": " + rows(browser()->table());
    }

    SourcesViewController* sources = nullptr;
};
