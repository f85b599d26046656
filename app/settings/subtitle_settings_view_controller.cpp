/*
 * Offers three choices for subtitles, two colors and the encoding of the text, each stored under
 * its own key.
 */
#include "app/settings/subtitle_settings_view_controller.h"

#include "platform/foundation/localization.h"

SubtitleSettingsViewController::SubtitleSettingsViewController() : SettingsScreen(localized("Subtitle")) {
    addChoice("Subtitle Color", "SubtitleColor", pickers::subtitleColor());
    addChoice("Subtitle Border Color", "SubtitleBorderColor", pickers::subtitleBorderColor());
    addChoice("Encoding", "SRTEncodingMethod", pickers::subtitleEncoding());
}
