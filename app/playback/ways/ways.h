// The ways to play, and which of them an item takes. A new one is a class, a name here and a row in ways.cpp.
#pragma once

class Playback;
class QObject;
struct PlayItem;

enum class Way {
    engine,
    system,
    mixed,
    hybrid,
    cast,
};

Way chooseWay(const PlayItem& item);
Playback* makePlayback(Way way, QObject* parent);
