#include <fcntl.h>
#include <unistd.h>

#include <QThreadPool>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "app/data/passcodes.h"
#include "app/data/resume_records.h"
#include "app/library/file_name_view_controller.h"
#include "app/library/files/clipboard.h"
#include "app/library/files/file_task.h"
#include "app/settings/general_settings_view_controller.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/text_encoding.h"
#include "tests/app/library/library_test_screen.h"

namespace {

class ListsTest : public LibraryTestScreen {
  protected:
    LibraryFolderViewController* open() {
        openMenu("Sources");
        list = top<LibraryFolderViewController>();
        table = list->table();
        return list;
    }
    // The rows once a search or another thread's work is over.
    testing::AssertionResult shows(const std::string& expected) {
        std::string now;
        const auto read = [&] {
            QStringList names;
            for (const FileEntry& file : list->shownFiles()) names.append(file.name);
            now = names.join(' ').toStdString();
            return now == expected;
        };
        if (touch::waitFor(read)) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "rows: " << now;
    }
    bool isEnabled(const QString& name) const {
        const Button* button = touch::button(list->view(), name);
        return button && button->isEnabled();
    }

    LibraryFolderViewController* list = nullptr;
    TableView* table = nullptr;
};

TEST_F(ListsTest, LetGoOfAButtonThatMeansSomethingElseNow) {
    write("Series/1.avi");
    open();
    const TableCell* series = row(table, "Series");
    Button *button = touch::button(series, "Add to Playlist"), *play = touch::button(series, "Play");
    ASSERT_TRUE(button && play);
    const QPoint place = touch::inWindow(button, button->rect().center());
    QTest::mousePress(button->window()->windowHandle(), Qt::LeftButton, {}, place);
    list->setEditing(true);  // by the other thumb
    QTest::mouseRelease(button->window()->windowHandle(), Qt::LeftButton, {}, place);
    EXPECT_EQ(screens().presented(), nullptr) << "it is the one to rename with now";
    play->click();  // as a screen reader can that has read the row before
    EXPECT_EQ(playlist(), "nothing");
}

TEST_F(ListsTest, PlayWhatIsTappedWithTheRest) {
    for (const char* name :
         {"a.mp4", "b.srt", "c.jpg", "d.avi", "e.zip", "f.m3u", "g.nfo", "Series/2.avi", "Series/10.avi",
          "Series/10.srt", "Series/10.nfo", "Series/.hidden.avi", "Series/More/2b.avi"})
        write(name);
    open();
    ASSERT_TRUE(shows("Series a.mp4 b.srt c.jpg d.avi e.zip f.m3u g.nfo"));
    tapRow(table, "b.srt");
    EXPECT_EQ(playlist(), "nothing");
    tapRow(table, "d.avi");
    EXPECT_EQ(playlist(), "a.mp4 *d.avi");
    player()->closeScreen();
    tapRow(table, "f.m3u");
    EXPECT_EQ(playlist(), "a.mp4 d.avi *f.m3u");
    player()->closeScreen();
    tap(row(table, "Series"), "Play");
    EXPECT_TRUE(plays("*Series/2.avi Series/10.avi"));
    player()->closeScreen();

    type(list->view(), "2");
    ASSERT_TRUE(shows("2.avi 2b.avi"));
    EXPECT_EQ(row(table, "2b.avi")->detailLabel()->text(), "4 bytes   Series/More");
    tapRow(table, "2b.avi");
    EXPECT_EQ(playlist(), "Series/2.avi *Series/More/2b.avi");
    player()->closeScreen();
    type(list->view(), "");
    EXPECT_TRUE(shows("Series a.mp4 b.srt c.jpg d.avi e.zip f.m3u g.nfo"));
}

TEST_F(ListsTest, LeaveTheNameItsRoomOnPhones) {
    const char* episode = "The Lighthouse - S01E03 - The Lamp at the End of the Pier.mp4";
    const QString series = "The Lighthouse and the People Who Keep It - S02E0%1 - The Lamp at the End of the Pier.mp4";
    write("Series/1.avi");
    write(episode);
    for (int number : {1, 2}) write(series.arg(number));
    write("שלום עולם סרט.mkv");
    const QSize size = app->window()->size();
    app->window()->resize(360, 720);
    open();
    const Label* name = row(table, episode)->textLabel();
    EXPECT_GE(name->height(), 2 * name->minimumSizeHint().height());
    EXPECT_EQ(row(table, "Series")->height(), measure::row);
    EXPECT_EQ(row(table, "שלום עולם סרט.mkv")->height(), measure::row);
    const auto looksOf = [&](int number) { return row(table, series.arg(number))->textLabel()->grab().toImage(); };
    EXPECT_NE(looksOf(1), looksOf(2)) << "the number stays in sight";
    EXPECT_FALSE(touch::button(row(table, "Series"), "Play"));
    tap(row(table, "Series"), "More");
    tap(app->window(), "Play");
    EXPECT_TRUE(plays("*Series/1.avi"));
    app->window()->resize(size);
}

TEST_F(ListsTest, GiveLongNamesASecondLineOnlyWhereTheyNeedIt) {
    for (int letters = 15; letters < 30; letters += 2) write(QString(letters, 'n'));
    const QSize size = app->window()->size();
    app->window()->resize(400, 800);
    open();
    expectSecondLinesOnlyWhereNamesNeedThem(table);
    list->setEditing(true);
    expectSecondLinesOnlyWhereNamesNeedThem(table);
    app->window()->resize(size);
}

TEST_F(ListsTest, KeepTheirOrderWhateverIsChosenInOthers) {
    write("a.avi", "1");
    write("b.avi", "22");
    write("Series/c.avi", "1");
    write("Series/d.avi", "22");
    LibraryFolderViewController* library = open();
    ASSERT_TRUE(shows("Series a.avi b.avi"));
    tapRow(table, "Series");
    list = top<LibraryFolderViewController>();
    list->setSortOrder(SortColumn::Size, false);
    ASSERT_TRUE(shows("d.avi c.avi"));
    list->navigationController()->pop();
    list = library;
    write("e.avi", "333");
    EXPECT_TRUE(shows("Series a.avi b.avi e.avi"));
    open();
    EXPECT_TRUE(shows("e.avi b.avi a.avi Series")) << "the last choice counts for those that are opened anew";
    list->setSortOrder(SortColumn::Name, true);
}

TEST_F(ListsTest, SayThatTheirFolderIsGone) {
    write("Series/More/a.avi");
    open();
    for (const char* folder : {"Series", "More"}) tapRow(top<LibraryFolderViewController>()->table(), folder);
    list = top<LibraryFolderViewController>();
    ASSERT_TRUE(shows("a.avi"));
    list->setEditing(true);
    QDir().rename(root + "/Series", root + "/Films");
    EXPECT_TRUE(touch::waitFor([&] { return !list->isEditing(); }));
    EXPECT_TRUE(shows(""));
    EXPECT_TRUE(touch::waitFor([&] { return says(list->view(), "This folder is gone"); }));
    QDir().rename(root + "/Films", root + "/Series");
    EXPECT_TRUE(shows("a.avi"));
    QFile::remove(root + "/Series/More/a.avi");
    EXPECT_TRUE(shows(""));
    EXPECT_TRUE(touch::waitFor([&] { return says(list->view(), "This folder is empty"); }));
}

TEST_F(ListsTest, FollowAnotherFolderInTheLibrarysPlace) {
    write("a.avi");
    open();
    ASSERT_TRUE(shows("a.avi"));
    QDir().rename(root, root + "-old");
    EXPECT_TRUE(shows(""));
    write("b.avi");
    EXPECT_TRUE(shows("b.avi"));
    QDir(root + "-old").removeRecursively();
}

TEST_F(ListsTest, FollowFoldersWhoseNamesArentUtf8) {
    // These might say something else, and keep their bytes however long this takes.
    const std::filesystem::path folder = root.toStdString() + "/caf\xE9", inner = folder / "Zo\xEB";
    std::filesystem::create_directories(inner);
    open();
    tapRow(table, "café");
    tapRow(top<LibraryFolderViewController>()->table(), "Zoë");
    list = top<LibraryFolderViewController>();
    ASSERT_TRUE(shows(""));
    std::ofstream(inner / "a.avi") << "film";
    EXPECT_TRUE(shows("a.avi"));
    std::filesystem::remove_all(folder);
    EXPECT_TRUE(shows(""));
}

TEST_F(ListsTest, ForgetHowFarFilmsWereSeen) {
    write("a.avi");
    ResumeRecords::save(root + "/a.avi", {7, 100});
    open();
    ASSERT_TRUE(shows("a.avi"));
    const auto showsProgress = [&] { return row(table, "a.avi")->findChild<ProgressBar*>()->isVisible(); };
    EXPECT_TRUE(showsProgress());
    screens().presentSheet(new GeneralSettingsViewController);
    tapRow(sheet()->findChild<TableView*>(), "Clear Resume Records");
    EXPECT_TRUE(says(app->window(), "Clear resume records? Films will start from the beginning."));
    tap(app->window(), "OK");
    EXPECT_FALSE(showsProgress());
    tap(sheet(), "Close");
}

TEST_F(ListsTest, RememberTheirOrder) {
    write("b.avi", "1");
    write("a.avi", "22");
    open();
    const auto tapped = [&](int column) {
        auto* order = list->view()->findChild<SegmentedControl*>();
        order->tap(column);
        return order->accessibleTitle(column).toStdString() + ' ' + list->shownFiles()[0].name.toStdString();
    };
    EXPECT_EQ(tapped(2), "Size a.avi") << "the largest first";
    EXPECT_EQ(tapped(2), "Size b.avi");
    EXPECT_EQ(tapped(0), "Name a.avi");
    EXPECT_EQ(tapped(0), "Name b.avi");
    open();
    EXPECT_EQ(tapped(2), "Size a.avi");
    EXPECT_EQ(tapped(0), "Name b.avi") << "as it was left";

    struct Late : LibraryFolderViewController {
        explicit Late(const QString& folder) : LibraryFolderViewController(folder) { setWaitsForRows(false); }
    } late(root);
    EXPECT_EQ(late.view()->findChild<SegmentedControl*>()->accessibleTitle(0), "Name") << "before there are rows";
}

TEST_F(ListsTest, CutAndPaste) {
    for (const char* name : {"Series/x.avi", "x.avi", "y.avi", "z.avi"}) write(name);
    open();
    tap(list->navigationController()->view(), "Edit");
    EXPECT_FALSE(isEnabled("Cut files") || isEnabled("Delete files") || isEnabled("Paste files"));
    tap(list->view(), "Selected all files");
    EXPECT_TRUE(isEnabled("Cut files") && isEnabled("Delete files"));
    tap(list->view(), "Selected all files");
    EXPECT_FALSE(isEnabled("Cut files"));
    for (const char* name : {"x.avi", "y.avi"}) tapRow(table, name);
    tap(list->view(), "Cut files");
    EXPECT_FALSE(list->isEditing());
    EXPECT_TRUE(shows("Series x.avi y.avi z.avi")) << "nothing has moved yet";

    tapRow(table, "Series");
    list = top<LibraryFolderViewController>();
    list->setEditing(true);
    tap(list->view(), "Paste files");
    EXPECT_TRUE(shows("x 2.avi x.avi y.avi"));
    EXPECT_FALSE(isEnabled("Paste files"));
    EXPECT_EQ(filesIn(), "Series z.avi");

    // Somebody else may have written this.
    PropertyList& clipboard = PropertyList::at(LibraryFiles::storeFile(".Clipboard.plist"));
    clipboard.setList({root + "/.Settings.plist", root + "/Series/../z.avi", "/etc/hostname"});
    list->setEditing(false);
    list->setEditing(true);
    EXPECT_FALSE(isEnabled("Paste files"));
}

TEST_F(ListsTest, ACancelledPasteCanBeDoneAgain) {
    const QTemporaryDir card("/dev/shm/vesmira-XXXXXX");
    ASSERT_TRUE(QFile::link(card.path(), root + "/Card"));
    write("a.avi");
    open();
    ASSERT_TRUE(Clipboard::set({root + "/a.avi"}));
    tapRow(table, "Card");
    list = top<LibraryFolderViewController>();
    list->setEditing(true);

    // Whoever opens the file has to wait until we let go of it.
    std::signal(SIGIO, SIG_IGN);
    const int held = ::open(QFile::encodeName(root + "/a.avi").constData(), O_RDONLY | O_CLOEXEC);
    ASSERT_EQ(fcntl(held, F_SETLEASE, F_WRLCK), 0);
    tap(list->view(), "Paste files");
    ASSERT_TRUE(touch::waitFor([] { return touch::button(app->window(), "Cancel"); }));
    tap(app->window(), "Cancel");
    close(held);
    ASSERT_TRUE(touch::waitFor([] { return !touch::button(app->window(), "Cancel"); }));
    EXPECT_EQ(Clipboard::files(), QStringList{root + "/a.avi"});
    EXPECT_TRUE(isEnabled("Paste files"));
}

TEST_F(ListsTest, NewNamesAndNewFolders) {
    for (const char* name : {"film.avi", "other.avi"}) write(name);
    open();
    list->setEditing(true);
    TableCell* film = row(table, "film.avi");
    touch::doubleTap(film, film->rect().center());
    tap(list->view(), "New Folder");
    type(sheet(), "Series");
    tap(sheet(), "Save");
    EXPECT_TRUE(shows("Series film.avi other.avi"));
    tap(row(table, "film.avi"), "Rename");
    type(sheet(), "Film.avi");
    tap(sheet(), "Save");
    EXPECT_TRUE(shows("Series Film.avi other.avi"));
    EXPECT_EQ(pathsOf(list->selectedFiles()), QStringList{root + "/Film.avi"}) << "it is still chosen";

    list->setEditing(false);
    type(list->view(), "film");
    ASSERT_TRUE(shows("Film.avi"));
    list->setEditing(true);
    tap(list->view(), "New Folder");
    type(sheet(), "Seen");
    tap(sheet(), "Save");
    EXPECT_TRUE(shows("Seen Film.avi")) << "it is for what was found";
}

TEST_F(ListsTest, WhatPlaysBehindThemFollowsItsFiles) {
    for (const char* name : {"Songs/a.mp3", "Songs/b.mp3"}) write(name);
    tap(row(open()->table(), "Songs"), "Play");
    ASSERT_TRUE(plays("*Songs/a.mp3 Songs/b.mp3"));
    player()->showPlaylist();
    ASSERT_TRUE(touch::waitFor([] { return !screens().presented(); }));
    for (const auto& [from, to] : {std::pair("Songs", "Music"), {"Music/a.mp3", "Music/c.mp3"}}) {
        screens().presentSheet(FileNameViewController::forRename(root + '/' + from));
        type(sheet(), QString(to).section('/', -1));
        tap(sheet(), "Save");
        ASSERT_TRUE(touch::waitFor([] { return !screens().presented(); }));
    }
    EXPECT_TRUE(plays("*Music/c.mp3 Music/b.mp3"));
    EXPECT_EQ(player()->session().title(), "c.mp3");
}

TEST_F(ListsTest, Delete) {
    for (const char* name : {"a.avi", "b.avi", "c.avi", "Series/d.avi"}) write(name);
    open();
    list->setEditing(true);
    for (const char* name : {"a.avi", "Series"}) tapRow(table, name);
    tap(list->view(), "Delete files");
    EXPECT_TRUE(says(app->window(), "“Series” and “a.avi”")) << "how large a folder is isn't known";
    tap(app->window(), "Cancel");
    for (const char* name : {"b.avi", "c.avi", "Series"}) tapRow(table, name);
    tap(list->view(), "Delete files");
    EXPECT_TRUE(says(app->window(), "“a.avi” and 2 others, 12 bytes"));
    tap(app->window(), "Cancel");
    for (const char* name : {"b.avi", "c.avi", "Series"}) tapRow(table, name);
    tap(list->view(), "Delete files");
    EXPECT_EQ(filesIn(), "Series a.avi b.avi c.avi");
    tap(app->window(), "OK");
    EXPECT_TRUE(shows("b.avi c.avi"));
    EXPECT_EQ(filesIn(), "b.avi c.avi");
    list->setEditing(false);

    const QRect place = table->rowRect({0, 0});
    touch::drag(table, place.center(), place.center() - QPoint(150, 0));
    tap(table, "Delete");
    EXPECT_TRUE(shows("c.avi"));
    EXPECT_EQ(filesIn(), "c.avi");
}

TEST_F(ListsTest, LockedFoldersAskForThePasscode) {
    for (const char* name : {"Films/clip.avi", "Films/Sub/clip2.avi", "Films2/clip.avi"}) write(name);
    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(root + "/Films", true);
    open();
    type(list->view(), "clip");
    ASSERT_TRUE(shows("clip.avi"));
    EXPECT_EQ(list->shownFiles()[0].path, root + "/Films2/clip.avi");
    type(list->view(), "films");
    EXPECT_TRUE(shows("Films Films2"));
    type(list->view(), "");
    EXPECT_TRUE(shows("Films Films2"));

    tapRow(table, "Films");
    tap(sheet(), "Cancel");
    EXPECT_EQ(top<LibraryFolderViewController>(), list);
    tap(row(table, "Films"), "Play");
    EXPECT_EQ(playlist(), "nothing");
    type(sheet(), "12");
    write("A new film before it.avi");  // rows may change while it is asked for
    write("Earlier/film.avi");
    list->readRows();
    type(sheet(), "1234");
    EXPECT_TRUE(plays("*Films/clip.avi"));
    player()->closeScreen();

    tapRow(table, "Films");
    type(sheet(), "1234");
    ASSERT_TRUE(touch::waitFor([&] { return top<LibraryFolderViewController>() != list; }));
    list = top<LibraryFolderViewController>();
    EXPECT_TRUE(shows("Sub clip.avi"));
    type(list->view(), "clip");
    EXPECT_TRUE(shows("clip.avi clip2.avi"));
    SettingsStore::setOn("FolderPasswordOn", false);
    tapRow(open()->table(), "Films");
    EXPECT_NE(top<LibraryFolderViewController>(), list) << "switched off, nothing is asked";
}

TEST_F(ListsTest, LinksLeadNobodyRoundALock) {
    for (const char* name : {"Films/clip.avi", "Films/Sub/clip2.avi", "Links/a.avi"}) write(name);
    const std::pair<const char*, const char*> links[] = {
        {"All", "/Films"}, {"Part", "/Films/Sub"}, {"b.avi", "/Films/clip.avi"}, {"Top", ""}};
    for (const auto& [name, target] : links) ASSERT_TRUE(QFile::link(root + target, root + "/Links/" + name));
    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(root + "/Films", true);
    tapRow(open()->table(), "Links");
    list = top<LibraryFolderViewController>(), table = list->table();
    for (const char* link : {"All", "Part", "b.avi"}) {
        tapRow(table, link);
        EXPECT_TRUE(touch::waitFor([] { return screens().presented(); })) << link;
        EXPECT_EQ(top<LibraryFolderViewController>(), list) << link;
        EXPECT_FALSE(player()) << link;
        tap(sheet(), "Cancel");
    }
    tap(row(table, "b.avi"), "File info");
    tap(app->window(), "Open In");
    EXPECT_TRUE(touch::waitFor([] { return sheet()->findChild<TextField*>(); })) << "others would show it";
    tap(sheet(), "Cancel");
    tap(app->window(), "Close");
    tapRow(table, "a.avi");
    EXPECT_TRUE(plays("*Links/a.avi"));
    player()->closeScreen();
    tapRow(table, "b.avi");
    EXPECT_TRUE(touch::waitFor([] { return screens().presented(); }));
    type(sheet(), "1234");
    EXPECT_TRUE(plays("Links/a.avi *Links/b.avi"));
    player()->closeScreen();

    tapRow(table, "Top");
    list = top<LibraryFolderViewController>(), table = list->table();
    type(list->view(), "clip");
    EXPECT_TRUE(shows(""));
    type(list->view(), "");
    tapRow(table, "Films");
    EXPECT_EQ(top<LibraryFolderViewController>(), list);
    type(sheet(), "1234");
    ASSERT_TRUE(touch::waitFor([&] { return top<LibraryFolderViewController>() != list; }));
    tapRow(top<LibraryFolderViewController>()->table(), "Sub");
    EXPECT_FALSE(screens().presented()) << "whoever is in there isn't asked again";
}

TEST_F(ListsTest, CloseWhatIsLockedAgain) {
    for (const char* name : {"Films/clip.avi", "a.avi"}) write(name);
    Passcodes::set(PasscodeOf::folders, {});
    Passcodes::setLocked(root + "/Films", true);
    open();
    type(list->view(), "clip");
    ASSERT_TRUE(shows("clip.avi"));
    Passcodes::set(PasscodeOf::folders, "1234");
    EXPECT_TRUE(shows("")) << "found before";

    const LibraryFolderViewController* library = open();
    for (const char* entry : {"Sources", "Playlists"}) {  // in front, and behind another entry
        Passcodes::set(PasscodeOf::folders, {});
        tapRow(table, "Films");
        tapRow(top<LibraryFolderViewController>()->table(), "clip.avi");
        ASSERT_TRUE(plays("*Films/clip.avi"));
        player()->showPlaylist();
        if (entry != QString("Sources")) tap(app->window(), entry);
        Passcodes::set(PasscodeOf::folders, "1234");
        EXPECT_TRUE(touch::waitFor([] { return !player(); })) << entry;
        if (entry != QString("Sources")) tap(app->window(), "Sources");
        EXPECT_TRUE(touch::waitFor([&] { return top<LibraryFolderViewController>() == library; })) << entry;
    }

    tapRow(table, "Films");
    type(sheet(), "1234");
    ASSERT_TRUE(touch::waitFor([&] { return top<LibraryFolderViewController>() != library; }));
    const auto* films = top<LibraryFolderViewController>();
    Passcodes::setLocked(root + "/Others", true);
    touch::settle(100);
    EXPECT_EQ(top<LibraryFolderViewController>(), films) << "who has given the passcode goes on";
    screens().panesController()->panes().last()->push(new LibraryFolderViewController(root + "/Films"));
    EXPECT_TRUE(touch::waitFor([&] { return top<LibraryFolderViewController>() == films; })) << "nobody has asked";
}

TEST_F(ListsTest, UnpackArchives) {
    const QByteArray zip =  // holds one file, "a.avi"
        "UEsDBBQAAAAAAAAAIQCDFtyMAQAAAAEAAAAFAAAAYS5hdml4UEsBAhQDFAAAAAAAAAAhAIMW3I"
        "wBAAAAAQAAAAUAAAAAAAAAAAAAAIABAAAAAGEuYXZpUEsFBgAAAAABAAEAMwAAACQAAAAAAA==";
    write("Series.zip", QByteArray::fromBase64(zip));
    write("Inbox/Sent.zip", QByteArray::fromBase64(zip));
    write("Broken.zip", "no archive");
    const auto answer = [](const char* button = "Ok") {
        const bool asked = touch::waitFor([&] { return touch::button(app->window(), button); });
        if (asked) tap(app->window(), button);
        return asked;
    };
    open();
    Button* unpack = touch::button(row(table, "Series.zip"), "Decompress");
    ASSERT_TRUE(unpack);
    const QPoint archive = touch::inWindow(unpack->parentWidget(), unpack->parentWidget()->rect().center());
    QTest::mousePress(table->window()->windowHandle(), Qt::LeftButton, {}, archive);
    for (int i = 0; i < 2; i++) unpack->click();  // by an impatient finger
    EXPECT_TRUE(touch::waitFor([] { return touch::button(app->window(), "Ok"); }));
    QTest::mouseRelease(table->window()->windowHandle(), Qt::LeftButton, {}, archive);
    EXPECT_TRUE(answer());
    QThreadPool::globalInstance()->waitForDone();
    touch::settle();
    EXPECT_FALSE(touch::button(app->window(), "Ok") || touch::button(app->window(), "OK"));
    EXPECT_TRUE(shows("Inbox Series Broken.zip Series.zip"));
    EXPECT_EQ(filesIn("Series"), "a.avi");
    tapRow(table, "Broken.zip");
    EXPECT_TRUE(answer("OK"));
    tapRow(table, "Inbox");
    tapRow(top<LibraryFolderViewController>()->table(), "Sent.zip");
    EXPECT_TRUE(answer());
    EXPECT_EQ(filesIn("Inbox") + ' ' + filesIn(), "Sent.zip Broken.zip Inbox Series Series.zip a.avi");
}

TEST_F(ListsTest, FollowFilmsThatAreStillBeingCopied) {
    open();
    std::ofstream copy((root + "/a.avi").toStdString());
    ASSERT_TRUE(shows("a.avi"));
    EXPECT_TRUE(row(table, "a.avi")->detailLabel()->text().startsWith("0 bytes"));
    for (const char* size : {"4 bytes", "8 bytes"}) {
        copy << "film" << std::flush;
        EXPECT_TRUE(touch::waitFor([&] { return row(table, "a.avi")->detailLabel()->text().startsWith(size); }));
    }
}

TEST_F(ListsTest, LookAtOtherFoldersAndLeaveThemAsTheyAre) {
    const QTemporaryDir elsewhere;
    const std::filesystem::path folder = elsewhere.path().toStdString();
    const std::string film = TextEncodings::encode("Москва слезам не верит.avi", "windows-1251")->toStdString();
    for (const std::string& name : {film, std::string("b.zip")}) std::ofstream(folder / name) << "film";
    app->open({elsewhere.path()});
    const auto isOpen = [&] {
        list = top<LibraryFolderViewController>();
        return list && list->currentDir() == elsewhere.path();
    };
    ASSERT_TRUE(touch::waitFor(isOpen));
    table = list->table();
    ASSERT_TRUE(shows("b.zip Москва слезам не верит.avi"));
    EXPECT_TRUE(std::filesystem::exists(folder / film));
    EXPECT_FALSE(touch::button(row(table, "b.zip"), "Decompress"));
    tapRow(table, "b.zip");
    EXPECT_FALSE(touch::waitFor([&] { return std::filesystem::exists(folder / "b"); }, 300));
    const QRect place = table->rowRect({0, 0});
    touch::drag(table, place.center(), place.center() - QPoint(150, 0));
    EXPECT_FALSE(touch::button(table, "Delete"));
    list->setEditing(true);
    for (const char* name : {"New Folder", "Cut files", "Paste files", "Delete files", "Rename"})
        EXPECT_FALSE(touch::button(list->view(), name)) << name;
    tap(list->view(), "Selected all files");
    EXPECT_EQ(list->selectedFiles().size(), 2);
    list->setEditing(false);
    tapRow(table, "Москва слезам не верит.avi");
    EXPECT_TRUE(player());
}

TEST_F(ListsTest, LongWorkShowsAndCanBeCancelled) {
    bool done = false, outlived = false;
    const auto work = [](FileTask::State& state) {
        state.progress = 0.4;
        while (!state.cancelled) QThread::msleep(1);
    };
    write("Series/a.avi");
    new FileTask(
        "Decompressing", true, work, [&] { done = true; }, open());
    ASSERT_TRUE(touch::waitFor([] { return touch::button(app->window(), "Cancel"); }));
    for (const char* other : {"/Series/a.avi", "/Series"}) {
        app->open({root + other});  // from the desktop
        touch::rest();
        EXPECT_FALSE(done) << other;
    }
    EXPECT_EQ(top<LibraryFolderViewController>()->currentDir(), root + "/Series");
    tap(app->window(), "Cancel");
    EXPECT_TRUE(touch::waitFor([&] { return done; }));
    EXPECT_FALSE(touch::button(app->window(), "Cancel"));

    auto* screen = new QObject;
    new FileTask(
        "Decompressing", true, work, [&] { outlived = true; }, screen);
    delete screen;
    QThreadPool::globalInstance()->waitForDone();
    touch::settle();
    EXPECT_FALSE(outlived);
}

TEST_F(ListsTest, EscapeCancelsTheInnermostThing) {
    for (const char* name : {"Series/a.avi", "Series/b.avi", "Secret/c.avi"}) write(name);
    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(root + "/Secret", true);
    open();
    const auto escape = [] { touch::key(app->window(), Qt::Key_Escape); };
    tapRow(table, "Secret");
    ASSERT_TRUE(screens().presented());
    type(sheet(), "wrong");
    touch::key(app->window(), Qt::Key_Return);
    sheet()->findChild<TextField*>()->endEditing();  // nobody has the keyboard
    escape();
    EXPECT_FALSE(screens().presented());

    tapRow(table, "Series");
    list = top<LibraryFolderViewController>();
    type(list->view(), "b");
    list->view()->findChild<SearchBar*>()->setText("b");
    ASSERT_TRUE(shows("b.avi"));
    list->setEditing(true);
    escape();
    EXPECT_FALSE(list->isEditing());
    EXPECT_TRUE(list->isSearching());
    escape();
    ASSERT_EQ(top<LibraryFolderViewController>(), list);
    EXPECT_TRUE(shows("a.avi b.avi"));
    escape();
    EXPECT_EQ(top<LibraryFolderViewController>()->currentDir(), root);
    Passcodes::setLocked(root + "/Secret", false);
}

TEST_F(ListsTest, FillALowWindowAndFollowWhatPlays) {
    for (const char* name : {"a.avi", "b.avi"}) write(name);
    const QSize before = app->window()->size();
    app->window()->resize(720, 360);
    open();
    EXPECT_GT(table->width(), 600);
    tapRow(table, "b.avi");
    player()->showPlaylist();
    const auto isMarked = [&](const char* name) {
        return row(table, name)->accessibleDescription().contains("Playing");
    };
    EXPECT_TRUE(isMarked("b.avi"));
    EXPECT_FALSE(isMarked("a.avi"));
    player()->closeScreen();
    EXPECT_FALSE(isMarked("b.avi"));
    app->window()->resize(before);
}

}  // namespace
