// The tracks that were chosen for series: films of one folder, here or on a server, whose names are alike up to the
// number that counts them. Any thread.
#pragma once

#include "app/playback/track_choice.h"

namespace SeriesTracks {

bool areAlike(const QString& film, const QString& other);   // films of one series
TrackChoice of(const QString& film);                        // asks the disk
void keep(const QString& film, const TrackChoice& choice);  // at once, for everybody who asks; the disk gets it later

}  // namespace SeriesTracks
