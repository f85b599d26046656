// What the movie player is asked for, and what it tells.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct DecoderChoice;

struct MovieTrack {
    enum Kind { video, audio, text } kind = video;
    int id = -1;
    std::string title, language;
    std::string codec;
    bool playable = false;  // sound in other codecs is listed, but stays disabled
    bool enabled = false;   // when the movie opens
};

struct MovieRequest {
    std::string address;  // a path, or that of a web or FTP server
    double position = 0;  // seconds, as everywhere here
    bool sound = true;
    // For a piece of a longer film: where its first key frame lies in that film, and where another piece takes over.
    std::optional<double> pieceStart;
    double end = std::numeric_limits<double>::infinity();
    const std::vector<DecoderChoice>* decoders = nullptr;  // instead of the machine's
    // The sound to begin with, where it isn't to be the one that the file prefers. Called on a thread of the player's.
    std::function<int(const std::vector<MovieTrack>& tracks, int preferred)> chooseSound;
    std::string referrer;  // what the server is told of the site that led there
    int soundRate = 0;     // of the device on which another song still plays; see MoviePlayer::setNext()
};

struct MovieInfo {
    std::vector<MovieTrack> tracks;
    int width = 0, height = 0;  // as coded
    double frameRate = 0;       // 0 when it isn't known

    const MovieTrack* enabled(MovieTrack::Kind kind) const {
        for (const MovieTrack& track : tracks)
            if (track.kind == kind && track.enabled) return &track;
        return nullptr;
    }
};

// Upright, in three planes. Whoever holds `memory` keeps them alive and unchanged.
struct MoviePicture {
    const uint8_t* planes[3] = {};
    int strides[3] = {};
    int bits = 8;  // of a sample; 10, in two bytes, only where `curve` needs them
    int width = 0, height = 0;
    int chromaShiftX = 1, chromaShiftY = 1;
    float aspect = 1;  // width / height as it is to be seen
    bool fullRange = false;
    enum Matrix { bt601, bt709, bt2020 } matrix = bt601;
    enum Curve { ordinary, pq, hlg } curve = ordinary;  // the others: high dynamic range
    bool hasCaptions = false;                           // closed ones came with it, which aren't decoded here
    double time = 0;
    std::shared_ptr<const void> memory;
};
