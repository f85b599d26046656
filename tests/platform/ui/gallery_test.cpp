// Every control in one place. Set VESMIRA_SCREENSHOTS to a folder to look at them.
#include <gtest/gtest.h>

#include <QBoxLayout>
#include <QDir>

#include "platform/ui/controls/slider.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"
#include "platform/ui/tables/table_view.h"
#include "tests/support/touch.h"

namespace {

void keep(QWidget* widget, const QString& name) {
    const QString folder = qEnvironmentVariable("VESMIRA_SCREENSHOTS");
    if (folder.isEmpty()) return;
    QDir().mkpath(folder);
    EXPECT_TRUE(touch::screenshot(widget, QStringLiteral("%1/%2-%3.png").arg(folder, name).arg(widget->width())));
}

class Files : public ViewController, public TableSource {
  public:
    explicit Files(const QString& title) { setTitle(title); }

    int rowCount(int) override { return 7; }
    TableCell* cellForRow(TableView& table, RowIndex row) override {
        struct File {
            const char *icon, *name, *detail;
            double progress;
            const char* time;
        };
        static const File files[] = {
            {"folder", "Nature", "12 Dec 2026", -1, ""},
            {"folder", "Series", "3 Dec 2026", -1, ""},
            {"video", "A Winter on the Coast.mkv", "4.37 GB", 0.36, "0:41:07 / 1:52:30"},
            {"video", "Birthday 2019.mov", "812.4 MB   8 Nov 2026", -1, ""},
            {"video", "Lighthouse keepers, a documentary in four parts.avi", "701.2 MB", 0.9, "1:03:12 / 1:10:00"},
            {"music", "Evening tide.flac", "38.9 MB   2 Oct 2026", -1, ""},
            {"picture", "Harbour.jpg", "3.1 MB   2 Oct 2026", -1, ""},
        };
        const File& file = files[row.row];
        auto* cell = table.cell("file");
        cell->setIcon(file.icon);
        cell->setText(file.name);
        cell->setDetail(file.detail);
        file.progress < 0 ? cell->clearProgress() : cell->setProgress(file.progress, file.time);
        cell->setAccessory(row.row == 0 ? Accessory::Disclosure : Accessory::None);
        if (row.row == 1) cell->setAccessoryIcon("lock", "Locked");
        return cell;
    }
    EditStyle editStyle(RowIndex) override { return EditStyle::Delete; }
    bool canMove(RowIndex) override { return true; }

    void setEditing(bool editing) override {
        ViewController::setEditing(editing);
        table->setEditing(editing);
    }

    SearchBar* search = nullptr;
    SegmentedControl* order = nullptr;
    TableView* table = nullptr;

  protected:
    void viewDidLoad() override {
        search = new SearchBar(view());
        order = new SegmentedControl({"Name ▲", "Date", "Size", "Kind"}, view());
        table = new TableView(TableStyle::Plain, view());
        table->setSource(this);
        setRightItems({editButton()});
    }
    void viewDidLayout() override {
        const int width = view()->width(), margin = measure::margin;
        search->setGeometry(margin, 8, width - 2 * margin, measure::touch);
        order->setGeometry(margin, 58, width - 2 * margin, 36);
        table->setGeometry(0, 102, width, view()->height() - 102);
    }
};

class Settings : public ViewController, public TableSource {
  public:
    Settings() { setTitle("General"); }

    int sectionCount() override { return 3; }
    int rowCount(int section) override { return section == 0 ? 4 : 2; }
    QString headerText(int section) override { return QStringList{"Video", "Gesture", "Web Browser"}[section]; }
    QString footerText(int section) override {
        return section == 1 ? "Tips : One finger to adjust subtitle position on the play screen; Pinch to adjust "
                              "subtitle size."
                            : "";
    }
    TableCell* cellForRow(TableView& table, RowIndex row) override {
        static const char* titles[][4] = {
            {"Start From Beginning", "Pause In Background", "Skip Leader and Trailer", "Clear Resume Records"},
            {"Gesture Of Seek", "Simple Seek Interval"},
            {"Start Page", "Save File To Path"}};
        auto* cell = table.cell("setting");
        cell->setStyle(CellStyle::Value);
        cell->setText(titles[row.section][row.row]);
        const bool isSwitch = row.section == 0 && row.row < 2;
        cell->setAccessory(isSwitch ? Accessory::Switch : Accessory::Disclosure);
        cell->setChecked(row.row == 1);
        cell->setDetail(row.section == 1 ? "Slide Seek" : row.section == 2 ? "about:blank" : "");
        return cell;
    }

    TableView* table = nullptr;

  protected:
    void viewDidLoad() override {
        table = new TableView(TableStyle::Grouped, view());
        table->setSource(this);
        setRightItems({new Button("Close", ButtonStyle::Bar)});
    }
    void viewDidLayout() override { table->setGeometry(view()->rect()); }
};

class Empty : public ViewController, public TableSource {
  public:
    Empty() { setTitle("Lighthouse keepers, a documentary in four parts"); }
    int rowCount(int) override { return 0; }
    TableCell* cellForRow(TableView&, RowIndex) override { return nullptr; }

  protected:
    void viewDidLoad() override {
        table = new TableView(TableStyle::Plain, view());
        table->setSource(this);
        auto* header = new View;
        auto* column = new QVBoxLayout(header);
        column->setContentsMargins(16, 8, 16, 8);
        column->addWidget(new SearchBar);
        table->setHeaderView(header);
        table->setEmptyText("Nothing here yet", "Copy films into this folder, or send them over Wi-Fi.");
        setRightItems({editButton()});
    }
    void viewDidLayout() override { table->setGeometry(view()->rect()); }

  private:
    TableView* table = nullptr;
};

// All that isn't a list.
class Controls : public ViewController {
  public:
    Controls() { setTitle("Controls"); }
    QWidget* popoverButton = nullptr;

  protected:
    void viewDidLoad() override {
        auto* content = new View;
        auto* column = new QVBoxLayout(content);
        column->setContentsMargins(16, 16, 16, 16);
        column->setSpacing(12);
        auto row = [&](const QList<QWidget*>& views) {
            auto* line = new QHBoxLayout;
            line->setSpacing(8);
            for (QWidget* view : views) line->addWidget(view);
            column->addLayout(line);
        };
        auto* off = new Button("Disabled", ButtonStyle::Filled);
        off->setEnabled(false);
        popoverButton = new Button("Plain");
        row({popoverButton, new Button("Raised", ButtonStyle::Raised), new Button("Filled", ButtonStyle::Filled)});
        row({new Button("Danger", ButtonStyle::Danger), off, new Button("folder", "Folder", ButtonStyle::Raised)});
        auto* on = new SwitchControl;
        on->setOn(true);
        auto* activity = new ActivityIndicator(ActivityIndicator::Size::Large);
        activity->start();
        row({on, new SwitchControl, activity});
        auto* slider = new ScrubSlider;
        slider->setValue(0.4);
        auto* progress = new ProgressBar;
        progress->setValue(0.6);
        row({slider});
        row({progress});
        auto* field = new TextField;
        field->setPlaceholder("User name");
        auto* secret = new TextField;
        secret->setSecure(true);
        secret->setText("secret");
        row({field});
        row({secret});
        auto* text = new Label(
            "A label may take several lines, as this one does to say that there is nothing here yet "
            "and how to add something.");
        text->setLines(0);
        row({text});

        auto* panel = new FilmPanel;
        auto* inPanel = new QHBoxLayout(panel);
        for (const char* icon : {"previous", "rewind", "pause", "forward", "next"}) {
            inPanel->addWidget(new Button(icon, icon));
        }
        static_cast<Button*>(inPanel->itemAt(4)->widget())->setActive(true);
        column->addWidget(panel);
        column->addStretch();

        scroll = new ScrollView(view());
        scroll->setContent(content);
    }
    void viewDidLayout() override { scroll->setGeometry(view()->rect()); }

  private:
    ScrollView* scroll = nullptr;
};

class Gallery : public testing::TestWithParam<QSize> {
  protected:
    void checkAndKeep(const QString& name) {
        touch::rest();
        keep(&window, name);
        for (Button* button : window.findChildren<Button*>()) {
            if (!button->isVisible() || button->visibleRegion().isEmpty()) continue;
            EXPECT_GE(button->width(), measure::touch) << qPrintable(name + ": " + button->accessibleName());
            EXPECT_GE(button->height(), measure::touch) << qPrintable(name + ": " + button->accessibleName());
            EXPECT_FALSE(button->accessibleName().isEmpty()) << qPrintable(name);
        }
    }

    touch::Window window{nullptr, GetParam()};
};

TEST_P(Gallery, Lists) {
    auto* files = new Files("Documents");
    auto* navigation = new NavigationController(new Files("Sources"));
    window.setRoot(navigation);
    navigation->push(files, false);
    files->table->select({0, 2});
    checkAndKeep("files");
    files->setEditing(true);
    files->search->field()->beginEditing();
    files->search->setText("Coast");
    checkAndKeep("files-editing");
    navigation->push(new Empty, false);
    checkAndKeep("empty");
}

TEST_P(Gallery, SettingsInASheet) {
    window.setRoot(new NavigationController(new Files("Documents")));
    window.root()->present(new NavigationController(new Settings), Presentation::FormSheet);
    checkAndKeep("settings");
}

TEST_P(Gallery, ControlsAndWhatLiesAbove) {
    auto* controls = new Controls;
    window.setRoot(new NavigationController(controls));
    checkAndKeep("controls");

    Popover popover(new NavigationController(new Settings));
    popover.present(controls->popoverButton);
    checkAndKeep("popover");
    popover.dismiss();

    auto* sheet = new ActionSheet({}, {"Cancel", "Delete", "Rename"}, 0, 1);
    sheet->show(controls->popoverButton);
    checkAndKeep("action-sheet");
    sheet->dismiss();

    auto* alert = new Alert("Remove this film?", "It will be deleted from this device.", {"Cancel", "Delete"});
    alert->setDangerButton(1);
    alert->show();
    checkAndKeep("alert");
    alert->dismiss();

    auto* login = new Alert("Attic NAS", "Please enter your name and password.", {"Cancel", "Log In"});
    login->addField("User name");
    login->addField("Password", true);
    login->show();
    checkAndKeep("login");
    login->dismiss();

    {
        ActivityOverlay activity("Hardware Decoding");
        activity.setCancel("Cancel");
        checkAndKeep("activity");
    }
    showNotice("Added to queue");
    checkAndKeep("notice");
}

INSTANTIATE_TEST_SUITE_P(Sizes, Gallery, testing::Values(QSize(1024, 768), QSize(360, 720)),
                         [](const auto& info) { return std::to_string(info.param.width()); });

}  // namespace
