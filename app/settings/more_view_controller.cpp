/*
 * Builds a short menu: Wi-Fi transfer, and feedback and the forum when the makers have an address
 * for them. Transfer goes through FolderDoor, so that locked folders can call for the passcode
 * first.
 */
#include "app/settings/more_view_controller.h"

#include "app/settings/contact.h"
#include "app/shell/folder_door.h"
#include "app/transfer/transfer_servers_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/screens/navigation_controller.h"

MoreViewController::MoreViewController() : SettingsScreen(localized("More")) {
    addAction("WiFi Transfer", [this] {
        // The transfer screen is made inside the function, so it does not exist until the door
        // opens.
        FolderDoor::openTransfer(
            [this] { present(new NavigationController(new TransferServersViewController), Presentation::FormSheet); });
    }).icon = "wifi";
    if (!Contact::current().feedbackMailAddress.isEmpty()) addAction("Feedback", sendFeedback).icon = "feedback";
    if (!Contact::current().supportForumURL.isEmpty()) addAction("Help", [this] { openForum(this); }).icon = "help";
}

void MoreViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    setRightItems({});
}
