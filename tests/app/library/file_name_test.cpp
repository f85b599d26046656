#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QThreadPool>
#include <filesystem>
#include <fstream>

#include "app/data/file_settings_record.h"
#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "app/library/file_name_view_controller.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/touch.h"

namespace {

class NewNameTest : public testing::Test {
  protected:
    void SetUp() override {
        animation::setEnabled(false);
        QDir(root).removeRecursively();
        QDir().mkpath(root + "/A/B");
        QDir().mkpath(root + "/AB");
        QFile film(root + "/A/My Film.avi");
        ASSERT_TRUE(film.open(QIODevice::WriteOnly));
        film.write("1234");
        window.show();
    }

    // Types a name and taps Save; false when that can't be tapped. It may be left before the disk has answered.
    bool save(FileNameViewController* dialog, const QString& name, bool isLeft = false) {
        auto* below = new ViewController;
        auto* navigation = new NavigationController(below);
        window.setRoot(navigation);
        navigation->push(dialog);
        QCoreApplication::processEvents();
        auto* field = dialog->view()->findChild<TextField*>();
        field->setText(name);
        emit field->edited(name);
        auto* button = qobject_cast<Button*>(dialog->rightItems().first());
        const bool possible = button->isEnabled();
        button->click();
        if (isLeft) navigation->pop();
        QThreadPool::globalInstance()->waitForDone();
        QCoreApplication::processEvents();
        stays = navigation->top() == dialog;
        return possible;
    }

    const QString root = LibraryFiles::libraryFolder();
    AppWindow window;
    bool stays = false;
};

TEST_F(NewNameTest, RecordsFollowTheirFiles) {
    Passcodes::setLocked(root + "/A", true);
    Passcodes::setLocked(root + "/A/B", true);
    Passcodes::setLocked(root + "/AB", true);
    PropertyList& playing = PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
    playing.setList({QVariantMap{{"FilePath", "/A/My Film.avi"}, {"FilePosition", 70}}});
    PropertyList& tracks = PropertyList::at(LibraryFiles::storeFile(".ChosenTracks.plist"));
    tracks.setList({QVariantMap{{"Series", "/A/episode"}}});
    PropertyList& settings = PropertyList::at(FileSettingsRecord::storePath());
    settings.setMap({{FileSettingsRecord::keyOf("My Film.avi", 4), "x"}});

    EXPECT_TRUE(save(FileNameViewController::forRename(root + "/A", true), "C"));
    EXPECT_FALSE(stays);
    EXPECT_TRUE(Passcodes::isLocked(root + "/C"));
    EXPECT_TRUE(Passcodes::isLocked(root + "/C/B"));
    EXPECT_EQ(tracks.list()[0].toMap()["Series"], "/C/episode");
    EXPECT_FALSE(Passcodes::isLocked(root + "/A"));
    EXPECT_TRUE(Passcodes::isLocked(root + "/AB")) << "only begins like it";

    EXPECT_TRUE(save(FileNameViewController::forRename(root + "/C/My Film.avi"), "Film.avi"));
    EXPECT_EQ(playing.list()[0].toMap()["FilePath"], "/C/Film.avi");
    EXPECT_EQ(settings.map(), (QVariantMap{{FileSettingsRecord::keyOf("Film.avi", 4), "x"}}));

    PathRecords::forget({root + "/C"}, {FileSettingsRecord::keyOf("Film.avi", 4)});
    EXPECT_FALSE(Passcodes::isLocked(root + "/C/B"));
    EXPECT_TRUE(settings.map().isEmpty());
    EXPECT_EQ(playing.list().size(), 1) << "a film that comes back goes on where it was left";
}

TEST_F(NewNameTest, IsToldWhenItsScreenHasGone) {
    QVariantMap told;
    const auto take = [&](const Notification& notice) { told = notice.userInfo; };
    NotificationCenter::defaultCenter().addObserver(this, "NewNameView_ReNameSucceedKey", take);
    save(FileNameViewController::forRename(root + "/A", true), "C", true);
    NotificationCenter::defaultCenter().removeObserver(this);
    EXPECT_EQ(told["NewNameView_OldPathKey"], root + "/A");
    EXPECT_EQ(told["NewNameView_NewNameKey"], "C");
}

TEST_F(NewNameTest, IsAlsoThatOfItsSubtitles) {
    const QDir folder(root + "/A");
    for (const char* name : {"My Film 2.avi", "My Film.srt", "my film.de.srt", "My Film.idx", "My Film.sub",
                             "My Film 2.srt", "My Films.srt", "Other.de.srt"})
        QFile(folder.filePath(name)).open(QIODevice::WriteOnly);
    save(FileNameViewController::forRename(folder.filePath("My Film.avi")), "Other");  // in a field that was emptied
    const QStringList names{"My Film 2.avi", "My Film 2.srt", "My Films.srt", "Other.avi",     "Other.de.srt",
                            "Other.idx",     "Other.srt",     "Other.sub",    "my film.de.srt"};
    const auto there = [&] { return QDir(folder).entryList(QDir::Files, QDir::Name); };
    EXPECT_TRUE(touch::waitFor([&] { return there() == names; })) << there().join(", ").toStdString();

    QFile(folder.filePath("other.mp4")).open(QIODevice::WriteOnly);
    save(FileNameViewController::forRename(folder.filePath("Other.avi")), "Third");
    EXPECT_TRUE(there().contains("Other.srt")) << "it is the other film's too";
}

TEST_F(NewNameTest, KeepsTheEndingThatSaysWhatAFileIs) {
    const struct {
        const char *before, *typed, *after;
    } cases[] = {
        {"Film.mkv", "Heat.1995", "Heat.1995.mkv"}, {"Film.en.srt", "Heat.de", "Heat.de.srt"},
        {"Film.mkv", "Film.MP4", "Film.MP4"},       {"Film.mkv", "Film.mkv.old", "Film.mkv.old"},
        {"Notes.txt", "Film.srt", "Film.srt"},      {"Disc.bin", "Disc.img", "Disc.img"},
        {"download", "Film.v2", "Film.v2"},         {"Film.mkv", "My.Desktop", "My.Desktop.mkv"},
    };
    const QDir folder(root + "/A/B");
    for (const auto& [before, typed, after] : cases) {
        QFile(folder.filePath(before)).open(QIODevice::WriteOnly);
        save(FileNameViewController::forRename(folder.filePath(before)), typed);
        EXPECT_EQ(folder.entryList(QDir::Files), QStringList(after)) << before << " as " << typed;
        QFile::remove(folder.filePath(after));
    }
    save(FileNameViewController::forRename(root + "/AB", true), "No. 1.mkv.2");
    EXPECT_TRUE(QDir(root + "/No. 1.mkv.2").exists());
}

TEST_F(NewNameTest, IsSeenWholeAboveAKeyboard) {
    window.resize(720, 108);  // what a phone held sideways has left
    FileNameViewController* dialog = FileNameViewController::forNewFolder(root);
    save(dialog, "");
    const auto* field = dialog->view()->findChild<TextField*>();
    EXPECT_TRUE(QRect(QPoint(), dialog->view()->size()).contains(field->geometry()));
}

TEST_F(NewNameTest, WorksInFoldersWhoseOwnNameIsntUtf8) {
    const std::string folder = root.toStdString() + "/\xD4\xE8\xEB\xFC\xEC\xFB";  // "Фильмы" in Windows-1251
    std::filesystem::create_directory(folder);
    std::ofstream(folder + "/1.avi") << "film";
    const QString shown = DiskNames::pathAsText(folder.c_str());
    save(FileNameViewController::forRename(shown + "/1.avi"), "2.avi");
    EXPECT_FALSE(stays);
    save(FileNameViewController::forNewFolder(shown), "New");
    EXPECT_FALSE(stays);
    EXPECT_TRUE(std::filesystem::exists(folder + "/2.avi") && std::filesystem::exists(folder + "/New"));
    std::filesystem::remove_all(folder);
}

TEST_F(NewNameTest, RefusesWhatWouldHarm) {
    for (const char* name : {"", "A", "../C", "a/b", ".hidden", ".", "a.plist"}) {
        EXPECT_FALSE(save(FileNameViewController::forRename(root + "/A"), name)) << name;
    }
    EXPECT_TRUE(save(FileNameViewController::forRename(root + "/A"), "AB"));
    EXPECT_TRUE(stays) << "there is an AB";
    EXPECT_TRUE(save(FileNameViewController::forNewFolder(root), "AB"));
    EXPECT_TRUE(stays);
    EXPECT_TRUE(save(FileNameViewController::forNewFolder(root), "New"));
    EXPECT_FALSE(stays);
    EXPECT_EQ(QDir(root).entryList(QDir::Dirs | QDir::NoDotAndDotDot), (QStringList{"A", "AB", "New"}));
}

}  // namespace
