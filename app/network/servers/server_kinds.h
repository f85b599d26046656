#pragma once

#include "app/network/servers/server_record.h"

class RemoteFolderViewController;
class ViewController;

// What the Sources pane and its chooser need to know of a kind of server.
struct ServerKind {
    const char* type;
    QString name;      // in the chooser
    QString untitled;  // the row of a record without a title; "%1" in it stands for the host
    const char* icon;
    // Edits the saved record at `index`, or makes a new one.
    ViewController* (*editor)(const QString& type, std::optional<int> index);
    // The first level. The record has its password, if the kind has a login.
    RemoteFolderViewController* (*browser)(const ServerRecord& record);
    bool hasLogin = true;
    bool (*mayOpen)() = nullptr;  // tells the user why not
    void (*willBeDeleted)(const ServerRecord& record) = nullptr;
};

QList<ServerKind> serverKinds();  // in the order of the chooser
std::optional<ServerKind> serverKind(const QString& type);
