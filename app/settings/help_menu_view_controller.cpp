/*
 * Builds the "More" menu, whose rows lead to help texts, the makers' pages and the about screen.
 * Free space takes a detour: viewWillAppear() has it measured in the background, the result is
 * kept as text in freeSpace_, and a reload brings it into the section that reads it.
 */
#include "app/settings/help_menu_view_controller.h"

#include "app/data/library_files.h"
#include "app/settings/about_view_controller.h"
#include "app/settings/contact.h"
#include "app/settings/contacts_view_controller.h"
#include "app/settings/help_text_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"

HelpMenuViewController::HelpMenuViewController() : SettingsScreen(localized("More")) {
    addSection(localized("Help"));
    addLink("What's new in this version",
            [] { return new HelpTextViewController(localized("What's new"), "whats_new"); });
    addLink("FAQ", [] { return new HelpTextViewController(localized("FAQ"), "faq"); });

    // A function, not a text, because freeSpace_ is still empty here and changes later.
    addSection(localized("Software Information"), [this] { return freeSpace_; });
    if (!Contact::current().pages().isEmpty()) addLink("Follow us", [] { return new ContactsViewController; });
    addLink("About Vesmira", [] { return new AboutViewController; });
}

void HelpMenuViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    setLeftItems({closeButton(this)});
    setRightItems({feedbackButton()});
}

void HelpMenuViewController::viewWillAppear() {
    SettingsScreen::viewWillAppear();
    runInBackground(this, LibraryFiles::freeSpaceForLibrary, [this](qint64 bytes) {
        // Has to be set before reload(), which would otherwise show the previous text.
        freeSpace_ = LibraryFiles::fileSizeText(quint64(bytes)) + u' ' + localized("Available");
        reload();
    });
}
