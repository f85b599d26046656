#pragma once

#include <QStringList>

class Application;

// One Vesmira at a time, as far as there is a session bus to meet on. It answers there as desktops expect of an
// application, so that they can hand it files too. With a library of its own ($VESMIRA_HOME) each stands alone.
namespace SingleInstance {

// True when another Vesmira, which may still be starting, takes these over. Else there is none, and this application
// takes over what others are asked to open, once its event loop runs.
bool handOver(const QStringList& addresses, Application& application);

}  // namespace SingleInstance
