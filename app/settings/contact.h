#pragma once

#include <QList>
#include <QString>

class ViewController;

// How to reach the makers. Screens hide what leads to an empty one.
struct Contact {
    struct Page {
        QString service, address;
    };

    QString feedbackMailAddress;
    QString supportForumURL;
    QList<Page> followUsPageURLs{{"Twitter", {}}, {"Facebook", {}}, {"Sina Weibo", {}}, {"QQ Weibo", {}}};

    static Contact& current();
    QList<Page> pages() const;  // those that have an address
};

// Opens the user's mail program with a new message to the makers.
void sendFeedback();
// Opens the forum in the web browser, after asking.
void openForum(ViewController* screen);
