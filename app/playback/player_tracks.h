#pragma once

#include <QStringList>
#include <optional>

enum class TrackKind { video, audio, subtitles };

// The tracks of the item that plays, and which of them are in use. Lists hold pairs: id as text, name to show.
struct PlayerTracks {
    QStringList videoTracks, soundTracks;
    // Starts with "-1", the way to have none. Then the film's own come before files, and full ones before the forced
    // and those for the deaf. A disc tells of its own as somebody speaks: they are in the order of their ids.
    QStringList subtitleTracks;

    static constexpr int unknown = -100;
    static constexpr int unreadable = -2;     // a subtitle file that waits for another encoding
    static constexpr int firstDrawn = 9000;   // of a set of pictures beside the film, which only the engine shows
    static constexpr int captions = 9900;     // those inside the pictures, in every way; listed once some are met
    static constexpr int firstFile = 10'000;  // subtitle files count from here, in every way
    int selectedVideoID = unknown, selectedAudioID = unknown, selectedSubID = unknown;
    bool hasExternalTextSub = false;  // its encoding can be chosen

    // An empty name gets a number instead. An id that is there, as from the next file of an M3U list, is renamed.
    void addVideoTrack(int id, const QString& name);
    void addAudioTrack(int id, const QString& name);
    void addSubTrack(int id, const QString& name);
    void addTextSubTrack(int id, const QString& path);  // the same file again only gets the new id
    void select(TrackKind kind, int id);
    int selected(TrackKind kind) const;
    const QStringList& of(TrackKind kind) const;
    QString nameOf(TrackKind kind, int id) const;  // as shown; empty when there is no such track

    // Another way has other ids for the same pictures: ours for those selected in `other`, if they aren't already.
    std::optional<int> videoLike(const PlayerTracks& other) const;

    bool hasVideoChoice() const { return videoTracks.size() >= 4; }
    bool hasAudioChoice() const { return soundTracks.size() >= 4; }
    bool hasSubtitles() const { return subtitleTracks.size() >= 4; }
};
