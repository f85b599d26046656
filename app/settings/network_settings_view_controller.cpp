/*
 * Lists the settings for films from the network in two sections, each with an explanation. Rows
 * are bound to the store by key; Dual-core Decoding depends on the machine as well.
 */
#include "app/settings/network_settings_view_controller.h"

#include <thread>

#include "app/data/settings_store.h"
#include "platform/foundation/localization.h"

NetworkSettingsViewController::NetworkSettingsViewController() : SettingsScreen(localized("Network")) {
    addSection(localized("Network"), [] { return localized("\"MMS\" also counts while \"Use FFmpeg\" is off."); });
    addChoice("Cache Size", "CacheSizeKey", pickers::cacheSize());
    Row& dualCore = addSwitch("Dual-core Decoding", "VideoMultiThread");
    // hardware_concurrency() returns 0 when the count is unknown, and that is treated like a
    // single core.
    if (std::thread::hardware_concurrency() <= 1) {
        // One function answers both questions: the switch shows off and is disabled, whatever is
        // stored, and the stored value is left as it is.
        dualCore.isEnabled = dualCore.isOn = [] { return false; };
    }
    addSwitch("Skip Loop Filter", "VideoSkipLoopfilter");
    addSwitch("Skip Frame", "VideoSkipFrame");
    addSwitch("Use FFmpeg", "FFmpegPluginOn");
    addSwitch("Auto Select Demuxer", "AutoDemuxerOnOffKey");
    addChoice("RTSP", "RtspProtocolKey", pickers::rtspProtocol());
    addChoice("MMS(For FFmpeg)", "MMSProtocolKey", pickers::mmsProtocol());

    addSection(localized("Others"), [] {
        return localized(
            "All this is for films from the network. A film on this device has switches of its own, under File "
            "Details, Video Settings.");
    });
    addSwitch("Audio Boost", "MaxVolumeKey");
    addSwitch("Flip Horizontal", "FlipHorKey");
    addSwitch("Flip Vertical", "FlipVerKey");
}
