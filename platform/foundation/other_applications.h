// The applications of this desktop that a file can be handed to.
#pragma once

#include <QList>
#include <QString>

struct OtherApplication {
    QString id;    // of its desktop entry
    QString name;  // in the user's language
};

// Both ask the disk: any thread but the main one.

// Those that open files of this kind, the preferred one first, and never this application itself.
QList<OtherApplication> otherApplicationsFor(const QString& path);

// False if it couldn't be started.
bool openFileIn(const OtherApplication& application, const QString& path);
