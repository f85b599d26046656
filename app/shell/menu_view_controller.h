#pragma once

#include <QHash>
#include <functional>

#include "platform/ui/screens/view_controller.h"

class MenuViewController;
class NavigationController;
class PanesViewController;

// A place to go from the menu. The table of them is in app/launch/menu_entries.cpp.
struct MenuEntry {
    enum class Place {
        top,
        bottom,
    };
    const char* title;
    const char* icon;
    Place place;
    bool hasPanes;  // stays marked while they are open; the others open something on top
    bool onPhones;  // has a tab of its own even where not all have
    // `button` is what was tapped, for those who open a popover at it.
    std::function<void(MenuViewController& menu, QWidget* button)> open;
};

// The way to everything: a column at the left, or a row of tabs at the bottom of a narrow window. A column
// that is too low for all entries has those of the tabs.
class MenuViewController : public ViewController {
    Q_OBJECT
  public:
    MenuViewController(QList<MenuEntry> entries, QObject* parent);

    void open(const char* title);  // from its beginning
    void openFirst();
    void showNetworkActivity(bool active);  // a small mark at the first entry
    void addEntry(const MenuEntry& entry);  // nothing when one of this title is there

    // For entries: shows a pane alone, or a screen of its own on a card above everything.
    void showPane(ViewController* pane);
    template <class Screen>
    bool shows() const {  // as the first pane
        return qobject_cast<Screen*>(firstScreen());
    }
    void showSheet(ViewController* screen);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void addButtonFor(qsizetype entry);
    void choose(qsizetype entry);
    void begin(qsizetype entry);
    PanesViewController& panes() const;
    ViewController* firstScreen() const;
    void chooseMore();
    void markActive();
    bool isTab(const MenuEntry& entry) const;

    QList<MenuEntry> entries_;
    QList<Button*> buttons_;  // one for each entry
    QPointer<Button> more_;
    QPointer<View> networkMark_;
    qsizetype active_ = -1;
    QHash<qsizetype, QList<NavigationController*>> left_;  // the panes of the other entries, as they were left
};
