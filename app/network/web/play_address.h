#pragma once

#include <QString>

// Plays one stream: in the system's movie player if the user wants that for its kind, else on the playback screen.
void playAddress(const QString& address);
