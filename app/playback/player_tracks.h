#pragma once

#include <QStringList>

enum class TrackKind { video, audio, subtitles };

// The tracks of the item that plays, and which of them are in use. Lists hold pairs: id as text, name to show.
struct PlayerTracks {
    QStringList videoTrackArray, audioTrackArray;
    QStringList subTrackArray;  // starts with "-1", the way to have none

    static constexpr int unknown = -100;
    static constexpr int unreadable = -2;  // a subtitle file that waits for another encoding
    int selectedVideoID = unknown, selectedAudioID = unknown, selectedSubID = unknown;
    bool hasExternalTextSub = false;  // its encoding can be chosen

    // An empty name gets a number instead.
    void addVideoTrack(int id, const QString& name);
    void addAudioTrack(int id, const QString& name);
    void addSubTrack(int id, const QString& name);
    void addTextSubTrack(int id, const QString& path);  // the same file again only gets the new id
    void select(TrackKind kind, int id);

    bool hasVideoChoice() const { return videoTrackArray.size() >= 4; }
    bool hasAudioChoice() const { return audioTrackArray.size() >= 4; }
    bool hasSubtitles() const { return subTrackArray.size() >= 4; }
};
