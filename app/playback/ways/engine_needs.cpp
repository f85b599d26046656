#include "app/playback/ways/engine_needs.h"

#include "app/data/file_kinds.h"
#include "app/playback/ways/play_item.h"
#include "app/playback/ways/playback.h"

// All fields have a name here, also those that every way heeds or that mean nothing to the system player.
EngineNeed engineNeedOf(const PlayItem& item) {
    const ItemConfiguration& wanted = item.configuration;
    const auto& [serial, settingsKey, fileSize, cacheSize, cacheMinimum, cacheMinimumAfterSeeks, reader, start, vobsub,
                 isMirrored, isFlipped, subtitleDelay, speed, isOnlySound, oneThread, hasFixedThreads, decodesRoughly,
                 skipsLoopFilter, skipsFrames, skipsForWidth, skipsForHeight, rtspOverTcp, mmsOverHttp,
                 subtitleEncoding, origin, closedFolders, otherPlaces, soundDelay, subtitleFiles, stillArrives,
                 lacksRest, chooseSound, chooseSubtitles] = wanted.load;
    // The system player takes its end so far for the end of the film. Songs are here too soon for that.
    if (!FileKinds::isMusicName(item.url) && stillArrives()) return EngineNeed::pictures;
    if (isMirrored || isFlipped || wanted.hasOnlyDrawnSubtitles || wanted.skipsDecoding) return EngineNeed::pictures;
    return wanted.boostsSound ? EngineNeed::sound : EngineNeed::none;
}

EngineNeed engineNeedOf(const Adjustments& adjustments) {
    const auto& [isPaused, speed, subtitleDelay, soundDelay, balance] = adjustments;
    return balance != 0 ? EngineNeed::sound : EngineNeed::none;
}

EngineNeed engineNeedOf(const PlayerTracks& selected) {
    return selected.selectedSubID == PlayerTracks::captions ? EngineNeed::pictures : EngineNeed::none;
}
