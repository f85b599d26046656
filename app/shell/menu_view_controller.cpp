/*
 * Makes a button for each entry, lays the buttons out as a column or as tabs, and turns taps into
 * panes. choose() brings back the panes that an entry was left with, or else has begin() run the
 * entry's own function. An index means the same entry in entries_, buttons_, left_ and active_, so
 * entries may only be added at the end.
 */
#include "app/shell/menu_view_controller.h"

#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/single_tap_button.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr int buttonWidth = 64, buttonHeight = 56, buttonGap = 6, columnTop = 18;
constexpr int maximumTabs = 5, tabWidth = 80;

Button* makeButton(const char* title, const char* icon, QWidget* parent) {
    auto* button = new SingleTapButton(localized(title), ButtonStyle::Plain, parent);
    button->setIcon(icon);
    button->setStacked(true);
    button->setColor(ColorRole::Secondary);
    button->setCornerRadius(measure::radius);
    return button;
}

}  // namespace

MenuViewController::MenuViewController(QList<MenuEntry> entries, QObject* parent)
    : ViewController(parent), entries_(std::move(entries)) {}

// On a phone: everybody as long as there is room, else the most important ones.
bool MenuViewController::isTab(const MenuEntry& entry) const {
    // Five entries are all tabs; of six, only those marked for phones are, and chooseMore() lists
    // the others.
    return entries_.size() <= maximumTabs || entry.onPhones;
}

void MenuViewController::viewDidLoad() {
    view()->setBackground(ColorRole::Background);
    for (qsizetype index = 0; index < entries_.size(); ++index) addButtonFor(index);
    more_ = makeButton("More", "more", view());
    connect(more_, &Button::tapped, this, &MenuViewController::chooseMore);
    markActive();
}

void MenuViewController::addButtonFor(qsizetype index) {
    Button* button = makeButton(entries_[index].title, entries_[index].icon, view());
    connect(button, &Button::tapped, this, [this, index] { choose(index); });
    buttons_.append(button);
}

void MenuViewController::addEntry(const MenuEntry& entry) {
    // Compares the text, not the pointers, and before it is translated.
    for (const MenuEntry& present : std::as_const(entries_))
        if (qstrcmp(present.title, entry.title) == 0) return;
    entries_.append(entry);
    // Until the view is loaded only the table grows: viewDidLoad() makes the buttons for all that
    // is in it by then.
    if (!isViewLoaded()) return;
    addButtonFor(entries_.size() - 1);
    viewDidLayout();
}

void MenuViewController::viewDidLayout() {
    const QRect area = view()->rect();
    const bool isColumn = area.width() < area.height();
    // An entry takes 56 and a gap of 6, below 18 at the top: seven need 7 * 62 + 18 = 452. In a
    // lower area the column has tabs, too.
    if (isColumn && buttons_.size() * (buttonHeight + buttonGap) <= area.height() - columnTop) {
        int top = columnTop, bottom = area.height() - 10;
        for (qsizetype index = 0; index < buttons_.size(); ++index) {
            if (entries_[index].place != MenuEntry::Place::top) continue;
            buttons_[index]->setGeometry((area.width() - buttonWidth) / 2, top, buttonWidth, buttonHeight);
            top += buttonHeight + buttonGap;
        }
        // Goes from the last entry upwards, so that those at the bottom also stand in the order of
        // the table.
        for (qsizetype index = buttons_.size() - 1; index >= 0; --index) {
            if (entries_[index].place != MenuEntry::Place::bottom) continue;
            bottom -= buttonHeight;
            buttons_[index]->setGeometry((area.width() - buttonWidth) / 2, bottom, buttonWidth, buttonHeight);
            bottom -= buttonGap;
        }
        // Some may still be hidden from a layout with tabs.
        for (Button* button : buttons_) button->show();
        more_->hide();
        return;
    }

    QList<Button*> tabs;
    for (qsizetype index = 0; index < buttons_.size(); ++index) {
        const bool hasTab = isTab(entries_[index]);
        buttons_[index]->setVisible(hasTab);
        if (hasTab) tabs.append(buttons_[index]);
    }
    more_->setVisible(tabs.size() < buttons_.size());
    if (tabs.size() < buttons_.size()) tabs.append(more_);
    if (isColumn) {
        // Shares the height evenly: six tabs in 300 get slots of 50, and their buttons shrink from
        // 56 to that.
        const int slot = area.height() / int(tabs.size()), height = std::min(slot, buttonHeight);
        for (qsizetype index = 0; index < tabs.size(); ++index) {
            tabs[index]->setGeometry((area.width() - buttonWidth) / 2, slot * int(index) + (slot - height) / 2,
                                     buttonWidth, height);
        }
        return;
    }
    // At a width of 390, five tabs get slots of 78 and buttons of 74, which begin 2 into their
    // slot.
    const int slot = area.width() / int(tabs.size()), width = std::min(slot - 4, tabWidth);
    for (qsizetype index = 0; index < tabs.size(); ++index) {
        tabs[index]->setGeometry(slot * int(index) + (slot - width) / 2, 3, width, area.height() - 6);
    }
}

void MenuViewController::showNetworkActivity(bool active) {
    if (buttons_.isEmpty()) return;
    // Made when first needed, as a child of the first button, so it moves along with it. Only a
    // new width of the button calls for a new place.
    if (!networkMark_) {
        auto* mark = new ImageView(buttons_.first());
        mark->setIcon("transfer", ColorRole::Accent);
        mark->setAccessibleName(localized("Transferring files"));
        mark->setTouchThrough(true);
        const auto place = [mark] { mark->setGeometry(mark->parentWidget()->width() / 2 + 14, 4, 14, 14); };
        connect(buttons_.first(), &View::resized, mark, place);
        place();
        networkMark_ = mark;
    }
    networkMark_->setVisible(active);
}

void MenuViewController::open(const char* title) {
    for (qsizetype index = 0; index < entries_.size(); ++index) {
        if (qstrcmp(entries_[index].title, title) == 0) return begin(index);
    }
}

void MenuViewController::openFirst() {
    begin(0);
}

// Whoever comes back finds everything as he has left it. Tapped once more, an entry begins anew.
void MenuViewController::choose(qsizetype index) {
    // Entries without panes never become active and so never have any in left_: they begin at each
    // tap.
    if (index == active_ || left_.value(index).isEmpty()) return begin(index);
    // active_ must still be the old entry here, as the panes that come back are kept under it. It
    // can't be -1, because left_ is filled only after something was active.
    left_[active_] = panes().exchangePanes(left_.take(index));
    active_ = index;
    markActive();
}

void MenuViewController::begin(qsizetype index) {
    const MenuEntry& entry = entries_[index];
    if (entry.hasPanes && index != active_) {
        // An empty list takes the shown panes off the screen without closing them, so that
        // choose() can bring them back.
        if (active_ >= 0) left_[active_] = panes().exchangePanes({});
        // The entry begins anew, so what it was left with goes. Were it kept, nothing would show
        // or delete it once new panes are stored in its place.
        qDeleteAll(left_.take(index));
        active_ = index;
        markActive();
    }
    entry.open(*this, buttons_.value(index));
}

PanesViewController& MenuViewController::panes() const {
    // Works only as a child of the root controller: with another parent this would dereference
    // null.
    return *qobject_cast<RootViewController*>(parentController())->panesController();
}

ViewController* MenuViewController::firstScreen() const {
    // The root of the first pane, not what is on top of its stack: shows() stays true when the
    // user has gone deeper into that pane.
    const QList<NavigationController*>& shown = panes().panes();
    return shown.isEmpty() ? nullptr : shown.first()->root();
}

void MenuViewController::chooseMore() {
    QList<qsizetype> rest;
    QStringList titles;
    for (qsizetype index = 0; index < entries_.size(); ++index) {
        if (isTab(entries_[index])) continue;
        // Leads from a row of the sheet back to its entry: if entries 3 and 5 have no tab, row 1
        // means entry 5.
        rest.append(index);
        const QString title = entries_[index].title;
        titles.append(localized(title == "More" ? "Help" : title));  // behind "More" already
    }
    titles.append(localized("Cancel"));
    auto* sheet = new ActionSheet({}, titles, int(titles.size() - 1));
    connect(sheet, &ActionSheet::chosen, this, [this, rest](int button) {
        // "Cancel" is the last title but not in rest, so its number fails this test.
        if (button >= 0 && button < rest.size()) choose(rest[button]);
    });
    sheet->show(more_);
}

void MenuViewController::markActive() {
    for (qsizetype index = 0; index < buttons_.size(); ++index) buttons_[index]->setActive(index == active_);
    // An active entry without a tab is marked at "More" instead. Without the first test, -1 would
    // be used as an index.
    if (more_) more_->setActive(active_ >= 0 && !isTab(entries_[active_]));
}

void MenuViewController::showPane(ViewController* pane) {
    panes().openPane(pane, this, true);
}

void MenuViewController::showSheet(ViewController* screen) {
    qobject_cast<RootViewController*>(parentController())->presentSheet(screen);
}
