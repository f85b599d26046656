#pragma once

#include <QMap>
#include <QString>
#include <optional>

// The desktop's keeper of passwords, on the session bus. Items are found by their attributes. Any thread; a call takes
// as long as its user needs to unlock the keyring.
class SecretService {
  public:
    using Attributes = QMap<QString, QString>;

    // Whether one answers. Starts it if need be.
    static bool isThere();

    // None when there is no such item, or the user wouldn't unlock it.
    static std::optional<QString> secret(const Attributes& attributes);
    // Replaces an item with the same attributes. Where there is no keyring yet, its user is asked for one, or it fails.
    static bool store(const Attributes& attributes, const QString& label, const QString& secret);
    static void remove(const Attributes& attributes);
};
