#pragma once

#include <QString>
#include <QVariant>

class PropertyList;

// The user's settings, by key: "1" and "0" for switches, otherwise the chosen text as its list shows it, and a few
// whole numbers. Everybody reads a setting when it is needed, so that a change counts from then on; a screen that has
// already shown what it says hears of the change. Any thread.
namespace SettingsStore {

// Makes the store at the first start, and gives an older one the keys that it lacks.
void complete();

// What is stored, else the default of this key.
QVariant value(const QString& key);
QString text(const QString& key);
int number(const QString& key);
bool isOn(const QString& key);

// False when it couldn't be kept. An invalid value removes the key; an address loses its password.
bool set(const QString& key, const QVariant& value);
bool setOn(const QString& key, bool on);

// The notice that this setting has been set, on the main thread.
QString noticeOf(const QString& key);

PropertyList& file();

}  // namespace SettingsStore
