/*
 * Builds a "More" menu with help texts, free space, the makers' pages and the about screen. The
 * constructor adds the rows, and viewDidLoad() adds the close and feedback buttons.
 */
#include "app/settings/zu_help_view_controller.h"

#include "app/data/kavendor_utility.h"
#include "app/settings/about_view_controller.h"
#include "app/settings/contact.h"
#include "app/settings/contact_list_controller.h"
#include "app/settings/help_topic_detail_controller.h"
#include "platform/foundation/localization.h"

ZuHelpViewController::ZuHelpViewController() : SettingsScreen(localized("More")) {
    addSection(localized("Help"));
    addLink("What's new in this version",
            [] { return new HelpTopicDetailController(localized("What's new"), "whats_new"); });
    addLink("FAQ", [] { return new HelpTopicDetailController(localized("FAQ"), "faq"); });

    // Measured whenever this text is asked for, in the asking thread; nothing is kept between
    // calls, unlike in HelpMenuViewController.
    addSection(localized("Software Information"), [] {
        return KavendorUtility::displayFileSize(quint64(KavendorUtility::getFreeSpace())) + u' ' +
               localized("Available");
    });
    // Left out when no page has an address, since the link would lead to an empty list.
    if (!Contact::current().pages().isEmpty()) addLink("Follow us", [] { return new ContactListController; });
    addLink("About Vesmira", [] { return new AboutViewController; });
}

void ZuHelpViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    setLeftItems({closeButton(this)});
    setRightItems({feedbackButton()});
}
