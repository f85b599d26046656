// The whole application on a tablet's screen, with a library of its own, touched as its user would.
#pragma once

#include <gtest/gtest.h>

#include <QDir>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "app/launch/application.h"
#include "app/library/library_folder_view_controller.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/menu_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "engine/control/engine.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/support/touch.h"

// The application is made once and shared by all tests in the process, while each test gets an
// empty library folder. What a test changes in the application's screens therefore stays for the
// next one, unless TearDown closes it.
class LibraryTestScreen : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        animation::setEnabled(false);
        // This runs for each suite built on the class, but a process gets just one application;
        // later suites merely show its window again.
        if (!app) {
            app = new Application;
            app->launch();
            stop_engine();  // the player gets its films, and opens them for ever
        }
        app->window()->showNormal();  // on this small screen it would fill that
    }
    static void TearDownTestSuite() { app->window()->hide(); }

    void SetUp() override {
        QDir(root).removeRecursively();
        QDir().mkpath(root);
        SettingsStore::complete();
        uiState().setValues({{"ToldOfPasswords", true}});  // there is no keyring here
    }
    void TearDown() override {
        // Closed here because the next SetUp deletes the films it may still have open. Settling
        // lets what the closing set off come to an end.
        if (player()) player()->closeScreen();
        touch::settle();
    }

    // A failed assertion leaves only this function, and the test goes on without the file.
    void write(const QString& name, const QByteArray& content = "film") const {
        QDir().mkpath(QFileInfo(root + '/' + name).path());
        QFile file(root + '/' + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    // Sorted by name and joined with spaces, without hidden files, so that a folder can be
    // compared with one string.
    std::string filesIn(const QString& folder = {}) const {
        return QDir(root + '/' + folder)
            .entryList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Name)
            .join(' ')
            .toStdString();
    }

    static RootViewController& screens() { return *app->rootController(); }
    static PlaybackViewController* player() { return app->playbackScreen(); }
    // What the player got, below the library: the item to start with has a star.
    std::string playlist() const {
        // Without a player it gives "nothing", and an empty list gives "". With a.avi and b.avi in
        // the library and the second to start with, it gives "a.avi *b.avi"; paths outside the
        // library stay whole.
        if (!player()) return "nothing";
        QStringList names;
        for (int i = 0; i < player()->playlist().size(); i++) {
            QString name = player()->playlist()[i];
            if (name.startsWith(root)) name = name.mid(root.size() + 1);
            names.append(i == player()->playlistIndex() ? '*' + name : name);
        }
        return names.join(' ').toStdString();
    }

    bool plays(const std::string& list) const {  // what is read first
        return touch::waitFor([&] { return playlist() == list; });
    }

    void openMenu(const char* title) const {
        screens().menuViewController()->open(title);
        touch::settle();
    }
    // The top screen of the last pane.
    template <class Screen>
    static Screen* top() {
        // Null if the screen on top is of another kind, so callers have to check it.
        return qobject_cast<Screen*>(screens().panesController()->panes().last()->top());
    }
    // The screen on the newest sheet.
    static QWidget* sheet() {
        // Sheets can lie on one another; this follows them to the last, and gives the root
        // screen's own view if there is none.
        ViewController* shown = &screens();
        while (shown->presented()) shown = shown->presented();
        return shown->view();
    }

    static std::string rows(TableView* table) {
        QStringList texts;
        for (int row = 0; row < table->rowCount(0); row++) {
            // Each row is scrolled into view and settled before its cell is asked for. The table
            // is left at its last row.
            table->scrollToRow({0, row}, false);
            touch::settle();
            texts.append(touch::cell(table, {0, row})->textLabel()->text());
        }
        return texts.join(", ").toStdString();
    }
    static TableCell* row(TableView* table, const QString& text) {
        touch::settle();
        TableCell* found = nullptr;
        // Looks only at the rows now visible, again and again until the text turns up or the wait
        // ends. If two rows have the same text, the lower one is taken.
        const auto isThere = [&] {
            for (const RowIndex row : table->visibleRows()) {
                TableCell* cell = touch::cell(table, row);
                if (cell->textLabel()->text() == text) found = cell;
            }
            return found;
        };
        if (!touch::waitFor(isThere)) ADD_FAILURE() << "no row " << text.toStdString();
        return found;
    }
    static void tapRow(TableView* table, const QString& text) {
        // A quarter of the way in and half way down: (100, 30) in a cell of 400 by 60. If the row
        // isn't found, that has already been noted as a failure and nothing is tapped.
        if (TableCell* cell = row(table, text)) touch::tap(cell, {cell->width() / 4, cell->height() / 2});
    }
    static void tap(QWidget* in, const QString& button) {
        Button* found = touch::button(in, button);
        ASSERT_TRUE(found) << "no button " << button.toStdString();
        touch::tap(found);
    }
    static bool says(const QWidget* in, const QString& text) {
        const QList<Label*> labels = in->findChildren<Label*>();
        // The text has to match in full, and hidden labels don't count.
        return std::ranges::any_of(labels, [&](Label* one) { return one->isVisible() && one->text() == text; });
    }
    static void expectSecondLinesOnlyWhereNamesNeedThem(TableView* table) {
        touch::settle();
        for (const RowIndex row : table->visibleRows()) {
            const TableCell* cell = touch::cell(table, row);
            const Label* name = cell->textLabel();
            // Compares two yes-or-no answers, so it fails both when a long name gets no taller row
            // and when a short one gets a row it doesn't need.
            EXPECT_EQ(cell->height() > measure::row, name->height() > name->minimumSizeHint().height()) << row.row;
        }
    }

    // Types into the only field there.
    static void type(QWidget* in, const QString& text) {
        auto* field = in->findChild<TextField*>();
        ASSERT_TRUE(field);
        field->setText(text);
        // Sent by hand, so that whoever listens for typing hears of the new text.
        emit field->edited(text);
        touch::settle();
    }

    // Never deleted here, so it lives until the process ends.
    static inline Application* app = nullptr;
    const QString root = LibraryFiles::libraryFolder();
};
