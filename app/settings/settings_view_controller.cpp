/*
 * Builds the first settings screen: plain switches, links to further screens, and the passcodes.
 * The plain switches are bound to the store by key. The theme row and the passcode rows instead
 * ask ThemeManager and Passcodes for their state, and hand a function to the screen they open, to
 * be called with the user's choice.
 */
#include "app/settings/settings_view_controller.h"

#include "app/data/settings_store.h"
#include "app/settings/general_settings_view_controller.h"
#include "app/settings/network_settings_view_controller.h"
#include "app/settings/subtitle_settings_view_controller.h"
#include "app/shell/passcode_change_view_controller.h"
#include "app/shell/theme_manager.h"
#include "platform/foundation/localization.h"

SettingsViewController::SettingsViewController() : SettingsScreen(localized("Settings")) {
    addSection();
    addSwitch("Use QuickTime", "QuickTimePluginOn");
    addSwitch("Auto Discovery", "AutoDiscover");
    addSwitch("Simple Player Screen", "SimpleUI");

    addSection();
    Row& theme = addLink("Theme Color", [] {
        return new PickerViewController(pickers::theme(), ThemeManager::shared().currentTheme(),
                                        [](const QString& name) {
                                            // The name is stored only after changeTheme() has
                                            // returned true.
                                            if (!ThemeManager::shared().changeTheme(name)) return;
                                            SettingsStore::set("ThemeNewStyleColor", name);
                                        });
    });
    // Asks for the current theme on every call, so the row can name one chosen since.
    theme.detail = [] { return localized(ThemeManager::shared().currentTheme()); };
    addLink("General", [] { return new GeneralSettingsViewController; });
    addLink("Subtitle", [] { return new SubtitleSettingsViewController; });
    addLink("Network", [] { return new NetworkSettingsViewController; });

    addSection();
    addPasscodeSwitch("Set Application Password", PasscodeOf::application);
    addPasscodeSwitch("Set Folder Password", PasscodeOf::folders);
    addSwitch("iTunes Backup", "BackupOn").isEnabled = [] { return false; };  // this system has its own ways
}

// The switch shows whether there is a passcode; changing that takes the passcode.
void SettingsViewController::addPasscodeSwitch(const char* title, PasscodeOf what) {
    // No key is given; the two functions below supply the state and the effect instead.
    Row& row = addSwitch(title);
    row.isOn = [what] { return Passcodes::isSet(what); };
    row.switched = [this, what](bool on) {
        // The tap itself stores nothing. The function passed on keeps the wanted state by value:
        // for off it stores an empty passcode, for on it does nothing of its own.
        goTo(new PasscodeChangeViewController(what, [what, on] {
            if (!on) Passcodes::set(what, {});
        }));
    };
}
