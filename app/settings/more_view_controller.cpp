#include "app/settings/more_view_controller.h"

#include "app/settings/contact.h"
#include "platform/foundation/localization.h"

MoreViewController::MoreViewController(std::function<ViewController*()> transferScreen)
    : SettingsScreen(localized("More")) {
    addAction("WiFi Transfer", [this, transferScreen] { present(transferScreen(), Presentation::FormSheet); }).icon =
        "wifi";
    if (!Contact::current().feedbackMailAddress.isEmpty()) addAction("Feedback", sendFeedback).icon = "feedback";
    if (!Contact::current().supportForumURL.isEmpty()) addAction("Help", [this] { openForum(this); }).icon = "help";
}

void MoreViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    setRightItems({});
}
