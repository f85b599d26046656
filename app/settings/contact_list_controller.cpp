/*
 * Lists the makers' pages that have an address, one row for each; a tap hands the address to the
 * desktop to open.
 */
#include "app/settings/contact_list_controller.h"

#include <QDesktopServices>
#include <QUrl>

#include "app/settings/contact.h"
#include "platform/foundation/localization.h"

ContactListController::ContactListController() : SettingsScreen(localized("Follow us")) {
    for (const Contact::Page& page : Contact::current().pages()) {
        addAction(page.service.toLatin1(), [page] { QDesktopServices::openUrl(QUrl(page.address)); });
    }
}
