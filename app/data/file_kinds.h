#pragma once

#include <QString>

// What kind of file a name stands for, by its end: paths and addresses will do, and no file is looked at. Any thread.
namespace FileKinds {

bool isFilmName(const QString& name);
bool isMusicName(const QString& name);
bool isSubtitleName(const QString& name);
bool isPictureName(const QString& name);
bool isArchiveName(const QString& name);
bool isKnownName(const QString& name);  // one of these, or a document or a list: "Heat.1995" has a point, but no ending
bool isPlayable(const QString& name);   // the player may know how to open it
// A list made of a folder takes films, music, and files whose kind nobody knows. Texts, documents, what cameras put
// beside their clips, and lists of other files play only when they are tapped themselves.
bool playsWithItsFolder(const QString& name);
bool canBeConverted(const QString& name);
bool isForSystemPlayer(const QString& name);      // the system player plays it
bool isFilmForSystemPlayer(const QString& name);  // and it is a film
// Songs that the playback screen gives to the system player too: there, each begins in the moment in which the last one
// ends.
bool isFurtherSong(const QString& name);
bool isDeviceLibraryAddress(const QString& url);  // an item of the device's media library
bool canBeCast(const QString& url);

}  // namespace FileKinds
