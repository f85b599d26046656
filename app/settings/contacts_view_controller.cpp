/*
 * Shows the makers' pages as a picker: services() supplies the names, and openPage() turns the
 * chosen name back into an address.
 */
#include "app/settings/contacts_view_controller.h"

#include <QDesktopServices>
#include <QUrl>

#include "app/settings/contact.h"
#include "platform/foundation/localization.h"

namespace {

Picker services() {
    Picker picker{localized("Follow us")};
    for (const Contact::Page& page : Contact::current().pages()) picker.entries.append(page.service);
    picker.staysOpen = true;
    return picker;
}

void openPage(const QString& service) {
    // Only the name comes back from the picker, so service names have to differ for a tap to open
    // a single page.
    for (const Contact::Page& page : Contact::current().pages()) {
        if (page.service == service) QDesktopServices::openUrl(QUrl(page.address));
    }
}

}  // namespace

ContactsViewController::ContactsViewController() : PickerViewController(services(), {}, openPage) {}
