/*
 * Holds the makers' contact details in one shared object and turns them into actions: a mail to
 * write, a bar button for it, and a forum to open. The functions read Contact::current() when they
 * run, so they follow its present values.
 */
#include "app/settings/contact.h"

#include <QDesktopServices>
#include <QUrl>
#include <QUrlQuery>

#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/view_controller.h"

Contact& Contact::current() {
    static Contact contact;
    return contact;
}

QList<Contact::Page> Contact::pages() const {
    // Filters a copy, so the entries without an address stay in followUsPageURLs.
    QList<Page> pages = followUsPageURLs;
    pages.removeIf([](const Page& page) { return page.address.isEmpty(); });
    return pages;
}

void sendFeedback() {
    QUrl url;
    url.setScheme("mailto");
    url.setPath(Contact::current().feedbackMailAddress);
    QUrlQuery query;
    query.addQueryItem("subject", "Suggestions for Vesmira");  // in the language of those who read it
    url.setQuery(query);
    QDesktopServices::openUrl(url);
}

Button* feedbackButton() {
    if (Contact::current().feedbackMailAddress.isEmpty()) return nullptr;
    auto* button = new Button(localized("Feedback"), ButtonStyle::Bar);
    QObject::connect(button, &Button::tapped, sendFeedback);
    return button;
}

void openForum(ViewController* screen) {
    auto* alert = new Alert(localized("Online Help"), localized("This opens your web browser."),
                            {localized("Cancel"), localized("OK")});
    // With the screen as context, the answer is dropped if the screen is gone by then. Button 1 is
    // OK, counted from 0 in the list above.
    QObject::connect(alert, &Alert::answered, screen, [](int button) {
        if (button == 1) QDesktopServices::openUrl(QUrl(Contact::current().supportForumURL));
    });
    alert->show(screen->view());
}
