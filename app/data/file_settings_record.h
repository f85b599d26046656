#pragma once

#include <QSize>
#include <QString>
#include <array>
#include <functional>
#include <optional>

// What is remembered about one media file, as ".FileSettings.plist" keeps it: 19 texts joined by ":". Older records
// have 12.
struct FileSettingsRecord {
    enum Field {
        videoFourcc,
        audioFourcc,
        imageWidth,
        imageHeight,
        usePlugin,
        cacheSize,  // megabytes
        useMultipleThreads,
        skipsLoopFilter,
        skipsFrames,
        versionNum,
        encodingMethod,  // of its subtitle file
        maxVolume,
        mirrorSet,
        flipSet,
        subtitleTopWide,
        subtitleTopTall,
        reserved3,
        reserved4,
        reserved5,
        count
    };
    std::array<QString, count> fields;
    int stored = 0;  // how many of them the store had

    QString& operator[](Field field) { return fields[field]; }
    const QString& operator[](Field field) const { return fields[field]; }
    bool isOn(Field field) const { return fields[field].toInt() == 1; }
    bool wantsThreads() const;

    // What holds for a file that has no record yet.
    static FileSettingsRecord defaultsFor(const QString& path);

    // The key of a file: the same name with another size is another file.
    static QString keyOf(const QString& path, quint64 size);
    static QString storePath();

    static std::optional<FileSettingsRecord> load(const QString& key);
    // Reads, lets `change` edit and writes in one go. Without a record it starts from `fresh`, or does nothing.
    // False when the disk didn't take it.
    static bool change(const QString& key, const std::function<void(FileSettingsRecord&)>& change,
                       const std::optional<FileSettingsRecord>& fresh = {});
    // What a player has found in the file that it has begun: codecs ("0" without one) and the size of the picture.
    // Where one shows the pictures and another plays the sound, the codec of what it leaves to the other is empty.
    static void remember(const QString& key, const QString& video, const QString& audio, QSize picture);

  private:
    static std::optional<FileSettingsRecord> parse(const QString& text);
    QString toText() const;
};
