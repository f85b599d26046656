#include "app/shell/store_notices.h"

#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/layers/alert.h"

namespace {

bool told = false;
QString refusedFirst;  // a disk that is nearly full may take a small store and refuse a large one, over and over

void tell(const QString& message, const QString& reason) {
    (new Alert(message, reason, {localized("OK")}))->show();
}

void handle(PropertyList::Event event, const QString& path) {
    switch (event) {
        case PropertyList::Event::written:
            if (path != refusedFirst) return;
            refusedFirst.clear();
            told = false;
            return;
        case PropertyList::Event::notWritten:
            if (refusedFirst.isEmpty()) refusedFirst = path;
            if (!told) StoreNotices::tellNotKept(localized("Changes can't be saved."));
            return;
        case PropertyList::Event::setAside:
            return tell(localized("Saved data was damaged."),
                        localized("Vesmira has started the file %1 anew. Your films and music aren't affected.")
                            .arg(path.section('/', -1)));
    }
}

}  // namespace

namespace StoreNotices {

void watch() {
    PropertyList::setWatcher([](PropertyList::Event event, const QString& path) {
        MainThread::post(&told, [event, path] { handle(event, path); });
    });
}

void tellNotKept(const QString& message) {
    told = true;
    tell(message, localized("The disk is full or can't be written to."));
}

}  // namespace StoreNotices
