#pragma once

#include <QList>
#include <QString>

class Button;
class ViewController;

// Who the makers are and how to reach them. Screens hide what is empty, or leads to it.
struct Contact {
    struct Page {
        QString service, address;
    };

    QString feedbackMailAddress;
    QString supportForumURL;
    QList<Page> followUsPageURLs{{"Twitter", {}}, {"Facebook", {}}, {"Sina Weibo", {}}, {"QQ Weibo", {}}};
    QString creditLine;
    QString designerLogo;  // the path of a picture

    static Contact& current();
    QList<Page> pages() const;  // those that have an address
};

// Opens the user's mail program with a new message to the makers.
void sendFeedback();
// The same for a navigation bar; null while there is no address.
Button* feedbackButton();
// Opens the forum in the web browser, after asking.
void openForum(ViewController* screen);
