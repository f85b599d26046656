/*
 * Lays out the general settings as titled sections. The rows are tied to the settings store by
 * their keys: switches and choices by the key given to them, typed values through addInput(),
 * which leads to a text screen. Clearing the resume records is different: it asks first, and then
 * tells the rest of the program by a notification.
 */
#include "app/settings/general_settings_view_controller.h"

#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/settings/skip_settings_view_controller.h"
#include "app/settings/text_setting_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/layers/alert.h"

GeneralSettingsViewController::GeneralSettingsViewController() : SettingsScreen(localized("General")) {
    // Adds a row that leads to a TextSettingViewController. The row's detail reads the store
    // whenever it is asked, so it can show a value typed since. The last argument is what gets
    // stored if the user leaves the field blank, such as "/" for a path.
    const auto addInput = [this](const char* title, const char* key, const char* whenBlank) {
        const TextSettingViewController::Input input{key, localized(title), whenBlank, Keyboard::Url};
        addLink(title, [input] { return new TextSettingViewController(input); }).detail = [input] {
            return SettingsStore::text(input.key);
        };
    };

    addSection(localized("Video"));
    addSwitch("Start From Beginning", "VideoStartPlace");
    addSwitch("Pause In Background", "PauseBackground");
    addLink("Skip Leader and Trailer", [] { return new SkipSettingsViewController; });
    addAction("Clear Resume Records", [this] { askToClearResumeRecords(); });

    addSection(localized("H/W Decoder"));
    addSwitch("H/W Decoder", "HardwareDecoding");
    addSwitch("Hybrid Decoding", "HybridDecoding");

    addSection(localized("Gesture"));
    addChoice("Gesture Of Seek", "SeekGestureSelect", pickers::seekGesture());
    addChoice("Simple Seek Interval", "SeekInterval", pickers::seekInterval());
    addSwitch("Touch Pause", "PauseOfGesture");

    addSection(localized("FTP&SAMBA Client"));
    addInput("Save File To Path", "DownloadPath", "/");
    addChoice("FTP Encoding", "FTPEncodingKey", pickers::fileNameEncoding());
    addSwitch("Active Mode", "FtpMode");

    addSection(localized("Web Browser"));
    addInput("Start Page", "BrowserStartPage", "about:blank");
    // Same title as in the FTP section, but a key of its own, so the two paths are independent.
    addInput("Save File To Path", "BrowserDownloadPath", "/");
    addInput("Search Address", "BrowserSearchAddress", "");

    addSection("Dropbox");
    addInput("App Key", "DropboxAppKey", "");

    addSection(localized("SlideShow"));
    addChoice("Play Each Slide For", "PhotoSlideTime", pickers::slideTime());
}

void GeneralSettingsViewController::askToClearResumeRecords() {
    auto* alert = new Alert(localized("Clear resume records? Films will start from the beginning."), {},
                            {localized("Cancel"), localized("OK")});
    alert->setDangerButton(1);
    connect(alert, &Alert::answered, this, [](int button) {
        // Posted only when clear() returns true; Cancel, button 0, does nothing.
        if (button == 1 && ResumeRecords::clear()) NotificationCenter::defaultCenter().post("ResumeRecordsCleared");
    });
    alert->show(view());
}
