/*
 * Shows the guide in a page view. Loading the screen makes the view and then calls info(), which
 * the Back button also calls to put the guide's HTML in again.
 */
#include "app/settings/help_view_controller.h"

#include "app/settings/contact.h"
#include "app/settings/help_text.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/page_view.h"

HelpViewController::HelpViewController() {
    setTitle(localized("Help"));
}

void HelpViewController::viewDidLoad() {
    setLeftItems({feedbackButton()});
    auto* back = new Button(localized("Back"), ButtonStyle::Bar);
    connect(back, &Button::tapped, this, &HelpViewController::info);
    setRightItems({back});
    // Made before info(), which writes into it.
    page_ = new PageView(view());
    info();
}

void HelpViewController::viewDidLayout() {
    page_->setGeometry(view()->rect());
}

void HelpViewController::info() {
    page_->setHtml(helpText("help.htm"));
}
