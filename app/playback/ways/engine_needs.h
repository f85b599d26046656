#pragma once

struct Adjustments;
struct PlayItem;
struct PlayerTracks;

// What only the engine can do of all that somebody may want: to change the sound alone, or the pictures, too. Whoever
// chooses a way to play asks here, and so does each way that uses the system player. A new field of what an item is
// played with doesn't compile before it has its place in engine_needs.cpp.
enum class EngineNeed { none, sound, pictures };

EngineNeed engineNeedOf(const PlayItem& item);
EngineNeed engineNeedOf(const Adjustments& adjustments);
EngineNeed engineNeedOf(const PlayerTracks& selected);
