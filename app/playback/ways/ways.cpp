#include "app/playback/ways/ways.h"

#include <algorithm>

#include "app/playback/ways/cast_playback.h"
#include "app/playback/ways/engine_needs.h"
#include "app/playback/ways/engine_playback.h"
#include "app/playback/ways/hybrid_playback.h"
#include "app/playback/ways/system_playback.h"

namespace {

struct Row {
    Way way;
    bool (*suits)(const PlayItem& item);  // null for a way that is only ever switched to
    Playback* (*make)(QObject* parent);
};

template <class Kind>
Playback* make(QObject* parent) {
    return new Kind(parent);
}

// The first that suits an item plays it. The engine takes anything, and stays last.
constexpr Row ways[] = {
    {Way::cast, CastPlayback::takes, make<CastPlayback>},
    {Way::hybrid,
     [](const PlayItem& item) {
         return item.conversionKind == ConversionKind::hybrid && engineNeedOf(item) != EngineNeed::pictures;
     },
     make<HybridPlayback>},
    {Way::system, systemPlayerTakes, make<SystemPlayback>},
    {Way::mixed, nullptr, make<MixedPlayback>},
    {Way::engine, [](const PlayItem&) { return true; }, make<EnginePlayback>},
};

}  // namespace

Way chooseWay(const PlayItem& item) {
    return std::ranges::find_if(ways, [&](const Row& row) { return row.suits && row.suits(item); })->way;
}

Playback* makePlayback(Way way, QObject* parent) {
    return std::ranges::find(ways, way, &Row::way)->make(parent);
}
