// The tracks that were chosen for series: films of one folder, here or on a server, whose names are alike up to the
// number that counts them. Any thread.
#pragma once

#include <QList>
#include <functional>
#include <utility>

#include "app/playback/track_choice.h"

namespace SeriesTracks {

bool areAlike(const QString& film, const QString& other);   // films of one series
TrackChoice of(const QString& film);                        // asks the disk
void keep(const QString& film, const TrackChoice& choice);  // at once, for everybody who asks; the disk gets it later

// After files or folders have moved or got other names (from, to); `folderNow` answers where a folder is now. Where
// films have gone, their choice counts too, unless there is a newer one, and it stays for episodes that are still to
// come where they were. False when the disk has refused it.
bool follow(const QList<std::pair<QString, QString>>& moves,
            const std::function<QString(const QString& folder)>& folderNow);

}  // namespace SeriesTracks
