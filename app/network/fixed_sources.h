#pragma once

#include <QList>

class ViewController;

// A row of the Sources pane that is always there.
struct FixedSource {
    const char* title;  // in English
    const char* icon;
    ViewController* (*make)();
};

QList<FixedSource> localSources();
QList<FixedSource> remoteSources();  // above the saved servers
