#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDesktopServices>
#include <QDir>
#include <QFile>
#include <QIcon>
#include <QLineEdit>
#include <QUrl>

#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "app/data/settings_store.h"
#include "app/library/folder_settings_view_controller.h"
#include "app/settings/about_view_controller.h"
#include "app/settings/contact.h"
#include "app/settings/general_settings_view_controller.h"
#include "app/settings/help_menu_view_controller.h"
#include "app/settings/help_text.h"
#include "app/settings/help_view_controller.h"
#include "app/settings/min_size_preview_controller.h"
#include "app/settings/more_view_controller.h"
#include "app/settings/network_settings_view_controller.h"
#include "app/settings/settings_view_controller.h"
#include "app/settings/skip_settings_view_controller.h"
#include "app/settings/subtitle_settings_view_controller.h"
#include "app/settings/text_setting_view_controller.h"
#include "app/shell/store_notices.h"
#include "app/shell/theme_manager.h"
#include "app/shell/tv_out_res_list_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/page_view.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/touch.h"

namespace {

std::string lines(const QStringList& texts) {
    return texts.join('\n').toStdString();
}

// A settings screen in a window, touched as a finger would.
class SettingsTest : public testing::Test {
  protected:
    void SetUp() override {
        animation::setEnabled(false);
        QFile::remove(LibraryFiles::settingsFile());
        SettingsStore::complete();
        window.resize(1024, 768);
        window.show();
    }

    template <class Screen>
    Screen* show() {
        auto* screen = new Screen;
        navigation = new NavigationController(screen);
        window.setRoot(navigation);
        QCoreApplication::processEvents();
        return screen;
    }

    static TableCell* cell(auto* screen, RowIndex row) {
        screen->table()->scrollToRow(row, false);
        QCoreApplication::processEvents();
        return touch::cell(screen->table(), row);
    }

    static std::optional<RowIndex> find(SettingsScreen* screen, const char* title) {
        for (RowIndex row; row.section < screen->table()->sectionCount(); ++row.section) {
            for (row.row = 0; row.row < screen->table()->rowCount(row.section); ++row.row) {
                if (cell(screen, row)->textLabel()->text() == title) return row;
            }
        }
        return std::nullopt;
    }

    // Flips a switch, takes a list's last entry (or the first, if that is the current one), or types "77".
    // Other rows open a screen; the answer is its title.
    QString change(SettingsScreen* screen, RowIndex row) {
        TableCell* shown = cell(screen, row);
        if (shown->accessory() == Accessory::Switch) {
            if (shown->switchControl()->isEnabled()) shown->switchControl()->toggle();
        } else {
            screen->table()->tap(row);
        }
        QString opened;
        if (auto* picker = qobject_cast<PickerViewController*>(navigation->top())) {
            picker->view();
            const RowIndex last{0, picker->table()->rowCount(0) - 1};
            picker->table()->tap(cell(picker, last)->isChecked() ? RowIndex{0, 0} : last);
        } else if (auto* input = qobject_cast<TextSettingViewController*>(navigation->top())) {
            QCoreApplication::processEvents();
            input->field()->setText("77");
        } else if (navigation->top() != screen) {
            opened = navigation->top()->title();
        }
        if (navigation->top() != screen) navigation->popTo(screen);
        QCoreApplication::processEvents();
        return opened;
    }

    // What each row of the screen stores: "Title: key = value", with numbers as they are and texts in quotes; or opens.
    std::string changes(SettingsScreen* screen) {
        QStringList all;
        for (RowIndex row; row.section < screen->table()->sectionCount(); ++row.section) {
            for (row.row = 0; row.row < screen->table()->rowCount(row.section); ++row.row) {
                const QVariantMap before = SettingsStore::file().map();
                const QString title = cell(screen, row)->textLabel()->text();
                const QString opened = change(screen, row);
                if (!opened.isEmpty()) all.append(title + " opens " + opened);
                const QVariantMap after = SettingsStore::file().map();
                for (auto value = after.begin(); value != after.end(); ++value) {
                    if (before.value(value.key()) == *value) continue;
                    const QString quote = value->typeId() == QMetaType::QString ? "\"" : "";
                    all.append(title + ": " + value.key() + " = " + quote + value->toString() + quote);
                }
            }
        }
        return lines(all);
    }

    AppWindow window;
    NavigationController* navigation = nullptr;
};

TEST_F(SettingsTest, EveryRowStoresItsSetting) {
    EXPECT_EQ(changes(show<SkipSettingsViewController>()),
              lines({"Skip Leader: VideoSkipBeginning = \"1\"", "Skip Leader Time: VideoSkipBeginningTime = 77",
                     "Skip Trailer: VideoSkipEnding = \"1\"", "Skip Trailer Time: VideoSkipEndingTime = 77"}));
    EXPECT_EQ(changes(show<GeneralSettingsViewController>()),
              lines({"Start From Beginning: VideoStartPlace = \"1\"", "Pause In Background: PauseBackground = \"1\"",
                     "Skip Leader and Trailer opens Skip Leader and Trailer", "H/W Decoder: HardwareDecoding = \"0\"",
                     "Hybrid Decoding: HybridDecoding = \"0\"", "Gesture Of Seek: SeekGestureSelect = \"Disabled\"",
                     "Simple Seek Interval: SeekInterval = \"1 MIN\"", "Touch Pause: PauseOfGesture = \"0\"",
                     "Save File To Path: DownloadPath = \"77\"",
                     "FTP Encoding: FTPEncodingKey = \"Western Europe (Mac)\"", "Active Mode: FTPPassive = \"0\"",
                     "Active Mode: FtpMode = \"1\"", "Start Page: BrowserStartPage = \"77\"",
                     "Save File To Path: BrowserDownloadPath = \"77\"", "Search Address: BrowserSearchAddress = \"77\"",
                     "App Key: DropboxAppKey = \"77\"", "Play Each Slide For: PhotoSlideTime = 6"}));
    auto* skips = show<SkipSettingsViewController>();
    EXPECT_FALSE(cell(skips, {0, 0})->switchControl()->isEnabled()) << "films start from the beginning now";
    EXPECT_TRUE(cell(skips, {0, 0})->switchControl()->isOn());
    EXPECT_EQ(changes(show<NetworkSettingsViewController>()),
              lines({"Cache Size: CacheSizeKey = \"100\"", "Dual-core Decoding: VideoMultiThread = \"0\"",
                     "Skip Loop Filter: VideoSkipLoopfilter = \"1\"", "Skip Frame: VideoSkipFrame = \"1\"",
                     "Use FFmpeg: FFmpegPluginOn = \"1\"", "Auto Select Demuxer: AutoDemuxerOnOffKey = \"1\"",
                     "RTSP: RtspProtocolKey = \"Use RTP over RTSP(UDP)\"",
                     "MMS(For FFmpeg): MMSProtocolKey = \"Use HTTP\"", "Audio Boost: MaxVolumeKey = \"1\"",
                     "Flip Horizontal: FlipHorKey = \"1\"", "Flip Vertical: FlipVerKey = \"1\""}));
    EXPECT_EQ(
        changes(show<SubtitleSettingsViewController>()),
        lines({"Subtitle Color: SubtitleColor = \"Purple\"", "Subtitle Border Color: SubtitleBorderColor = \"Purple\"",
               "Encoding: SRTEncodingMethod = \"Western Europe (Mac)\""}));
    EXPECT_EQ(changes(show<SettingsViewController>()),
              lines({"Use QuickTime: QuickTimePluginOn = \"1\"", "Auto Discovery: AutoDiscover = \"0\"",
                     "Simple Player Screen: SimpleUI = \"1\"", "Theme Color: ThemeNewStyleColor = \"Orange\"",
                     "General opens General", "Subtitle opens Subtitle", "Network opens Network",
                     "Set Application Password opens Passcode", "Set Folder Password opens Passcode"}));
    EXPECT_EQ(ThemeManager::shared().currentTheme(), "Orange");
    EXPECT_EQ(Theme::current().palette(), ThemeManager::paletteOf("Orange")) << "a theme shows at once";
    ThemeManager::shared().changeTheme("Black");
}

TEST_F(SettingsTest, APasscodeIsSwitchedOnAndOffWithItself) {
    const struct {
        const char *title, *switchKey, *passcodeKey;
    } rows[] = {{"Set Application Password", "PasswordOn", "PasswordKey"},
                {"Set Folder Password", "FolderPasswordOn", "FolderPasswordKey"}};
    for (const auto& [title, switchKey, passcodeKey] : rows) {
        auto* screen = show<SettingsViewController>();
        const RowIndex row = *find(screen, title);
        const auto toggle = [&](const char* passcode) {
            cell(screen, row)->switchControl()->toggle();
            QCoreApplication::processEvents();
            const QList<TextField*> fields = navigation->top()->view()->findChildren<TextField*>();
            for (TextField* field : fields) field->setText(passcode);
            if (!fields.isEmpty()) emit fields.last()->returned();
            if (navigation->top() != screen) navigation->popTo(screen);
            return cell(screen, row)->switchControl()->isOn();
        };
        EXPECT_FALSE(toggle("")) << title;
        EXPECT_TRUE(toggle("1234")) << title;
        EXPECT_EQ(SettingsStore::file().value(switchKey), "1");
        EXPECT_TRUE(SettingsStore::file().contains(passcodeKey));
        EXPECT_TRUE(toggle("4321")) << title;
        EXPECT_FALSE(toggle("1234")) << title;
        EXPECT_EQ(SettingsStore::file().value(switchKey), "0");
        EXPECT_FALSE(SettingsStore::file().contains(passcodeKey));
    }
}

TEST_F(SettingsTest, AFolderIsLockedOnlyWithThePasscode) {
    const QString folder = LibraryFiles::libraryFolder() + "/Series";
    ASSERT_TRUE(Passcodes::set(PasscodeOf::folders, "1234"));
    auto* sheet = new FolderSettingsViewController(folder);
    navigation = new NavigationController(sheet);
    window.setRoot(navigation);
    const auto isOn = [&] { return cell(sheet, {0, 1})->switchControl()->isOn(); };
    EXPECT_EQ(cell(sheet, {0, 0})->detailLabel()->text(), "Series");
    cell(sheet, {0, 1})->switchControl()->toggle();
    ASSERT_NE(navigation->top(), sheet);
    navigation->pop();
    EXPECT_FALSE(isOn()) << "nobody gave the passcode";

    cell(sheet, {0, 1})->switchControl()->toggle();
    QCoreApplication::processEvents();
    auto* field = navigation->top()->view()->findChild<TextField*>();
    field->setText("1234");
    emit field->returned();
    EXPECT_EQ(navigation->top(), sheet);
    EXPECT_TRUE(isOn());
    EXPECT_TRUE(Passcodes::isLocked(folder));
}

TEST_F(SettingsTest, TypedValuesAreKeptAsTheyAreOrMadeSound) {
    const struct {
        Keyboard keyboard;
        const char* typed;
        QVariant stored;
    } cases[] = {
        {Keyboard::Url, " /Films ", " /Films "},
        {Keyboard::Url, "  ", "about:blank"},
        {Keyboard::Number, "", 0},
        {Keyboard::Number, "12.5", 12},
        {Keyboard::Number, "99999999999999999999", 2147483647},
    };
    for (const auto& [keyboard, typed, stored] : cases) {
        SettingsScreen* screen = show<SubtitleSettingsViewController>();
        auto* input = new TextSettingViewController({"BrowserStartPage", "Some", "about:blank", keyboard, {}});
        navigation->push(input);
        QCoreApplication::processEvents();
        input->field()->setText(typed);
        navigation->popTo(screen);
        EXPECT_EQ(SettingsStore::file().value("BrowserStartPage"), stored) << typed;
    }
}

TEST_F(SettingsTest, WhoTypesNothingChangesNothing) {
    SettingsStore::set("DownloadPath", "/Films");
    SettingsScreen* screen = show<GeneralSettingsViewController>();
    navigation->push(new TextSettingViewController({"DownloadPath", "Path", "/", Keyboard::Url, {}}));
    QCoreApplication::processEvents();
    SettingsStore::set("DownloadPath", "/Movies");  // the folder was renamed
    navigation->popTo(screen);
    EXPECT_EQ(SettingsStore::text("DownloadPath"), "/Movies");

    SettingsStore::set("VideoSkipBeginningTime", 30);
    auto* time = new TextSettingViewController({"VideoSkipBeginningTime", "Time", {}, Keyboard::Number, "sec"});
    navigation->push(time);
    touch::tap(time->field()->input());
    navigation->popTo(screen);
    EXPECT_EQ(SettingsStore::number("VideoSkipBeginningTime"), 30) << "a tap alone is no answer";
}

TEST_F(SettingsTest, WhatWasTypedSurvivesOtherWindowsAndTheEnd) {
    {
        touch::Window closing(new ViewController);
        auto* input = new TextSettingViewController({"VideoSkipBeginningTime", "Some", {}, Keyboard::Number, "sec"});
        closing.root()->present(new NavigationController(input));
        touch::tap(input->field());
        input->field()->setText("30");
        QFocusEvent back(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
        QCoreApplication::sendEvent(input->field()->focusProxy(), &back);
        closing.close();
    }
    EXPECT_EQ(SettingsStore::file().value("VideoSkipBeginningTime"), 30);
}

TEST_F(SettingsTest, ClearingResumeRecordsTakesAnAnswer) {
    PropertyList& records = PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
    const QVariantList kept{QVariantMap{{"FilePath", "/a.mkv"}}};
    records.setList(kept);
    auto* screen = show<GeneralSettingsViewController>();
    const RowIndex row = *find(screen, "Clear Resume Records");
    const auto answer = [&](const char* title) {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // the last question is gone
        screen->table()->tap(row);
        for (Button* button : window.findChildren<Button*>()) {
            if (button->title() == title) return button->click();
        }
        FAIL() << "no button " << title;
    };
    answer("Cancel");
    EXPECT_EQ(records.list(), kept);
    answer("OK");
    EXPECT_TRUE(records.list().isEmpty());
}

TEST_F(SettingsTest, ADamagedStoreIsNotWrittenOver) {
    const QByteArray damaged = "<plist><di";
    QFile file(LibraryFiles::settingsFile());
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(damaged);
    file.close();
    changes(show<GeneralSettingsViewController>());
    changes(show<NetworkSettingsViewController>());
    QFile setAside(file.fileName() + ".damaged");
    ASSERT_TRUE(setAside.open(QIODevice::ReadOnly));
    EXPECT_EQ(setAside.readAll(), damaged);
}

TEST_F(SettingsTest, WhatAFullDiskRefusesGoesBackAndIsToldEachTime) {
    ThemeManager::shared().changeTheme("Black");
    StoreNotices::watch();
    // A folder where the new file is written stands for the lack of room.
    const QStringList blocked{SettingsStore::file().path() + ".new",
                              LibraryFiles::storeFile(".ThemeConfig.plist") + ".new"};
    for (const QString& path : blocked) QDir().mkpath(path);
    const auto timesTold = [&] {
        touch::settle();
        int times = 0;
        for (; Button* ok = touch::button(&window, "OK"); ++times) touch::tap(ok);
        return times;
    };
    auto* screen = show<SettingsViewController>();
    const RowIndex simple = *find(screen, "Simple Player Screen");
    for (int time = 0; time < 2; ++time) {
        touch::tap(cell(screen, simple)->switchControl());
        EXPECT_EQ(timesTold(), 1);
        EXPECT_FALSE(cell(screen, simple)->switchControl()->isOn());
    }
    screen->table()->tap(*find(screen, "Theme Color"));
    auto* themes = qobject_cast<PickerViewController*>(navigation->top());
    for (int time = 0; time < 2; ++time) {
        touch::tapRow(themes->table(), {0, 3});
        EXPECT_EQ(timesTold(), 1);
        EXPECT_TRUE(cell(themes, {0, 1})->isChecked());
        EXPECT_EQ(Theme::current().palette(), ThemeManager::paletteOf("Black"));
    }
    for (const QString& path : blocked) QDir().rmdir(path);
    PropertyList::setWatcher(nullptr);
}

class UrlCatcher : public QObject {
    Q_OBJECT
  public:
    UrlCatcher() {
        for (const char* scheme : {"mailto", "https"}) QDesktopServices::setUrlHandler(scheme, this, "caught");
    }
    ~UrlCatcher() override {
        for (const char* scheme : {"mailto", "https"}) QDesktopServices::unsetUrlHandler(scheme);
    }
    QStringList urls;

  public slots:
    void caught(const QUrl& url) { urls.append(url.toString(QUrl::FullyEncoded)); }
};

TEST_F(SettingsTest, WaysToTheMakersShowOnceTheyAreKnown) {
    auto* help = show<HelpMenuViewController>();
    EXPECT_TRUE(find(help, "FAQ"));
    EXPECT_FALSE(find(help, "Follow us"));

    UrlCatcher catcher;
    Contact::current().feedbackMailAddress = "people@example.org";
    Contact::current().followUsPageURLs[1].address = "https://example.org/vesmira";
    help = show<HelpMenuViewController>();
    sendFeedback();
    help->table()->tap(*find(help, "Follow us"));
    auto* pages = qobject_cast<PickerViewController*>(navigation->top());
    ASSERT_TRUE(pages);
    QCoreApplication::processEvents();
    EXPECT_EQ(pages->table()->rowCount(0), 1);
    pages->table()->tap({0, 0});
    EXPECT_TRUE(cell(pages, {0, 0})->isChecked());
    EXPECT_EQ(catcher.urls, (QStringList{"mailto:people@example.org?subject=Suggestions%20for%20Vesmira",
                                         "https://example.org/vesmira"}));
    Contact::current() = {};
}

TEST_F(SettingsTest, TheQuestionsShowAsHeadingsAndParagraphs) {
    auto* help = show<HelpMenuViewController>();
    help->table()->tap(*find(help, "FAQ"));
    QCoreApplication::processEvents();
    const QList<Label*> labels = navigation->top()->view()->findChildren<Label*>();
    ASSERT_GT(labels.size(), 10);
    int bottom = 0;
    for (const Label* label : labels) {
        EXPECT_FALSE(label->text().startsWith('#'));
        EXPECT_GE(label->y(), bottom) << label->text().toStdString();
        bottom = label->y() + label->heightForWidth(label->width());
    }
}

TEST_F(SettingsTest, TheHelpPageLeadsToItsChaptersAndBack) {
    window.resize(360, 360);
    QStringList all = languages();
    all.move(0, all.size() - 1);  // others use English
    for (const QString& language : all) {
        setPreferredLanguage(language);
        auto* help = show<HelpViewController>();
        EXPECT_TRUE(helpText("help.htm").contains(QString("lang=\"%1\"").arg(language)));
        PageView* page = help->page();
        touch::tap(page, {24, 26});  // the first link
        EXPECT_TRUE(touch::waitFor([&] { return page->offset().y() > 50; })) << language.toStdString();
        touch::tap(help->rightItems().first());
        EXPECT_EQ(page->offset().y(), 0);
    }
}

TEST_F(SettingsTest, CreditsAndMoreShowWhatIsKnown) {
    const auto says = [](ViewController* screen, const char* text) {
        const QList<Label*> labels = screen->view()->findChildren<Label*>();
        return std::ranges::any_of(labels, [&](const Label* label) { return label->text() == text; });
    };
    EXPECT_FALSE(says(show<AboutViewController>(), "Designed by"));
    EXPECT_FALSE(find(show<AboutVesmiraViewController>(), "Help"));
    Contact::current() = {.supportForumURL = "https://example.org/forum",
                          .creditLine = "Made by us",
                          .designerLogo = ":/images/vesmira.svg"};
    EXPECT_FALSE(QIcon(Contact::current().designerLogo).pixmap(64).isNull()) << "is Qt's plug-in for SVG installed?";
    auto* about = show<AboutViewController>();
    EXPECT_TRUE(says(about, "Made by us") && says(about, "Designed by"));
    EXPECT_TRUE(find(show<AboutVesmiraViewController>(), "Help"));

    UrlCatcher catcher;
    auto* more = new MoreViewController;
    navigation->push(more);
    for (const char* answer : {"Cancel", "OK"}) {
        more->table()->tap(*find(more, "Help"));
        touch::settle();
        touch::tap(touch::button(&window, answer));
    }
    EXPECT_EQ(catcher.urls, QStringList{"https://example.org/forum"});
    Contact::current() = {};
}

TEST_F(SettingsTest, ModesAndPreviewSizesAreShownOneWayAndKeptAnother) {
    show<ViewController>();
    QString kept;
    QSize mode;
    auto* modes = new TVOutResListController("TV", {{1280, 720}, {1920, 1080}}, {1920, 1080},
                                             [&](QSize chosen, const QString& entry) { mode = chosen, kept = entry; });
    navigation->push(modes);
    EXPECT_TRUE(cell(modes, {0, 1})->isChecked());
    modes->table()->tap({0, 0});
    EXPECT_EQ(mode, QSize(1280, 720));
    EXPECT_EQ(kept, "1280x720");
    EXPECT_EQ(navigation->top(), modes);

    auto* sizes = new MinSizePreviewController("Preview", "8", [&](const QString& entry) { kept = entry; });
    navigation->push(sizes);
    EXPECT_EQ(cell(sizes, {0, 1})->textLabel()->text(), "800MB");
    EXPECT_EQ(cell(sizes, {0, 3})->textLabel()->text(), "1.5GB");
    sizes->table()->tap({0, 4});
    EXPECT_EQ(kept, "20");
    EXPECT_EQ(navigation->top(), modes);
}

}  // namespace

#include "settings_test.moc"
