#pragma once

#include <QString>
#include <QStringList>

// Where the library and its stores lie, what their files are known by, and sizes as people read them. Any thread.
class LibraryFiles {
  public:
    // The media library, which also holds our stores. It always ends in "/Documents".
    static QString libraryFolder();
    static QString storeFile(const QString& fileName);
    static QString settingsFile();
    static QString uiStateFile();  // what screens remember: sort order, repeat mode...
    static QString playlistsFile();
    static QString recentlyPlayedFile();
    static QString lockedFoldersFile();  // the locked folders, by their recordKey()

    // One canonical form for a local path, however it was written. The first question for a folder outside the library
    // waits for its disk.
    static QString canonicalPath(const QString& path);
    static QString canonicalFolder(const QString& path);
    // What records of a file or folder are stored under: the path below the library, such as "/Series/One.mkv", so that
    // a library that moves keeps them. Other files go by their file URL, and addresses by themselves,
    // less their password.
    static QString recordKey(const QString& pathOrUrl);

    static bool isBlankText(const QString& text);  // or nothing but white space
    static qint64 freeSpaceForLibrary();           // where the library is
    static QString fileSizeText(quint64 bytes);
};
