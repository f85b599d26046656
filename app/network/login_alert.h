#pragma once

#include <QObject>
#include <functional>

class Alert;

struct Login {
    QString user, password;  // no user: anonymous
};

// Asks for a user name and a password. `take` gets them on "Connect", unless `owner` has gone meanwhile.
Alert* askForLogin(QObject* owner, const QString& title, const QString& message, const QString& user,
                   std::function<void(const Login&)> take);
