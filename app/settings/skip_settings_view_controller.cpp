/*
 * Sets what is left out at the start and end of films: a switch for each end, and a time in
 * seconds typed on a screen of its own.
 */
#include "app/settings/skip_settings_view_controller.h"

#include "app/data/settings_store.h"
#include "app/settings/text_setting_view_controller.h"
#include "platform/foundation/localization.h"

SkipSettingsViewController::SkipSettingsViewController() : SettingsScreen(localized("Skip Leader and Trailer")) {
    const auto addTime = [this](const char* title, const char* key) {
        const TextSettingViewController::Input input{key, localized(title), {}, Keyboard::Number, localized("sec")};
        addLink(title, [input] { return new TextSettingViewController(input); }).detail = [input] {
            // A negative stored number is shown as 0, as on the text screen: -5 reads as 0 with
            // the unit after it.
            return QStringLiteral("%1 %2").arg(std::max(0, SettingsStore::number(input.key))).arg(input.unit);
        };
    };
    // Films that start from the beginning have no leader to skip.
    addSwitch("Skip Leader", "VideoSkipBeginning").isEnabled = [] { return !SettingsStore::isOn("VideoStartPlace"); };
    addTime("Skip Leader Time", "VideoSkipBeginningTime");
    addSwitch("Skip Trailer", "VideoSkipEnding");
    addTime("Skip Trailer Time", "VideoSkipEndingTime");
}
