/*
 * Turns events of the property lists and a refusing keyring into alerts. watch() hooks up both
 * sources and posts what they report to the main thread, where handle() and tellOnceOfPasswords()
 * decide whether to speak. The state below has no lock and relies on that. Callers of
 * tellNotKept() share it, so their alert also counts as having told the user.
 */
#include "app/shell/store_notices.h"

#include <QPointer>

#include "app/data/ui_state.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/layers/alert.h"

namespace {

// True from an alert about unsaved changes until the store in refusedFirst is written again. Its
// address also serves as the context object for the posts and the observer.
bool told = false;
QString refusedFirst;  // a disk that is nearly full may take a small store and refuse a large one, over and over
// Becomes null by itself when the alert is deleted, so it can be tested at any time.
QPointer<Alert> refusal;

// These change only when somebody has just asked for it; the others do while a film plays, too.
bool holdsChoices(const QString& path) {
    static const QStringList stores{".Settings.plist", ".ServerList.plist", ".BrowserBookmarks.plist",
                                    ".folderpwdconfig.plist"};
    return stores.contains(path.section('/', -1));
}

Alert* tell(const QString& message, const QString& reason) {
    auto* alert = new Alert(message, reason, {localized("OK")});
    alert->show();
    return alert;
}

void handle(PropertyList::Event event, const QString& path) {
    switch (event) {
        case PropertyList::Event::written:
            // If a large store was refused first and a small one is then written, nothing is
            // reset; only success with the large one ends the silence.
            if (path != refusedFirst) return;
            refusedFirst.clear();
            told = false;
            return;
        case PropertyList::Event::notWritten:
            if (refusedFirst.isEmpty()) refusedFirst = path;
            // No second alert while one is visible. After that, a store of choices speaks up at
            // each refusal, the others only while told is false.
            if (!(refusal && refusal->isVisible()) && (!told || holdsChoices(path))) StoreNotices::tellNotKept();
            return;
        case PropertyList::Event::setAside:
            tell(localized("Saved data was damaged."),
                 localized("Vesmira has started the file %1 anew. Your films and music aren't affected.")
                     .arg(path.section('/', -1)));
            return;
    }
}

void tellOnceOfPasswords() {
    constexpr char wasTold[] = "ToldOfPasswords";
    // The key's presence counts, not its value.
    if (uiState().map().contains(wasTold)) return;
    uiState().setValues({{wasTold, true}});
    tell(localized("The password is kept only until Vesmira ends."),
         localized("It needs a keyring, which this device doesn't have or hasn't opened."));
}

}  // namespace

namespace StoreNotices {

void watch() {
    PropertyList::setWatcher([](PropertyList::Event event, const QString& path) {
        MainThread::post(&told, [event, path] { handle(event, path); });
    });
    NotificationCenter::defaultCenter().addObserver(
        &told, Credentials::notKept, [](const Notification&) { MainThread::post(&told, tellOnceOfPasswords); });
}

void tellNotKept(const QString& message) {
    // Set before handle() gets to the same failure, which then finds this alert visible and adds
    // none.
    told = true;
    refusal = tell(message.isEmpty() ? localized("Changes can't be saved.") : message,
                   localized("The disk is full or can't be written to."));
}

}  // namespace StoreNotices
