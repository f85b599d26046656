#pragma once

#include <QString>
#include <QStringList>

// Where Vesmira keeps things, what kind of file a name stands for, and sizes as people read them.
// Pure functions, any thread; a named file need not exist.
class KavendorUtility {
  public:
    // The media library, which also holds our stores. It always ends in "/Documents".
    static QString newRootDocPath();
    static QString newConfigFilePath(const QString& fileName);
    static QString settingsConfigFilePath();
    static QString newMergedConfigFilePath();  // what screens remember: sort order, repeat mode...
    static QString newPlaylistConfigFilePath();
    static QString recentPlayedFilePath();
    static QString folderPwdConfigPath();  // the locked folders, by their recordKey()

    // One canonical form for a local path, however it was written.
    static QString iTunesPath(const QString& path);
    // What records of a file or folder are stored under: the path below the library, such as "/Series/One.mkv", so that
    // a library that moves keeps them. Other files go by their file URL, and addresses by themselves,
    // less their password.
    static QString recordKey(const QString& pathOrUrl);

    // By the end of the name; paths and addresses will do.
    static bool isMoviesType(const QString& name);
    static bool isMusicType(const QString& name);
    static bool isSubtitleType(const QString& name);
    static bool isPictureType(const QString& name);
    static bool isCompressType(const QString& name);
    static bool isSupportConvertMovie(const QString& name);
    static bool quickTimeSupport(const QString& name);         // the system player plays it
    static bool isQuickTimeSupportMovie(const QString& name);  // and it is a film
    static bool isiPodType(const QString& url);                // an item of the device's media library
    static bool isChromecastType(const QString& url);

    // Full paths of the visible files in a folder, in name order.
    static QStringList subFiles(const QString& folder);

    static bool isStringEmpty(const QString& text);  // or nothing but white space
    static qint64 getFreeSpace();                    // where the library is
    static QString displayFileSize(quint64 bytes);
};
