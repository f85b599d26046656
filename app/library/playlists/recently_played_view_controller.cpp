/*
 * Shows what was played lately, the newest at the bottom, without what lies in locked folders.
 * Whether a file is unlocked may not be known at once: readItems leaves out undecided items, and
 * the callback given to unlocked_ reloads the table when there is news. The list is brought to its
 * end while the pane opens, when the first items arrive, and on a later return if something newer
 * was played. Edits keep the items that aren't shown, while clearing drops them too.
 */
#include "app/library/playlists/recently_played_view_controller.h"

#include "app/data/library_files.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/layers/alert.h"

namespace {

PropertyList& recentStore() {
    return PropertyList::at(LibraryFiles::recentlyPlayedFile());
}

QList<PlaylistItem> itemsOf(const QVariantList& records) {
    QList<PlaylistItem> items;
    for (const QVariant& one : records) {
        const QVariantMap record = one.toMap();
        // The map is const, so a missing key gives an empty string and adds no entry.
        items.append({record["RecentPlayedName"].toString(), record["RecentPlayedUrl"].toString()});
    }
    return items;
}

}  // namespace

RecentlyPlayedViewController::RecentlyPlayedViewController()
    : unlocked_([this] {
          // Asked before the reload: only a list that was empty until now jumps to its end, so
          // later news doesn't move a list that the user has scrolled.
          const bool areFirst = items().isEmpty();
          reloadTable();
          if (areFirst) showNewest();
      }) {
    setTitle(localized("Recently Played"));
}

void RecentlyPlayedViewController::viewDidLoad() {
    OrderedItemsViewController::viewDidLoad();
    showButtons();
}

void RecentlyPlayedViewController::viewWillAppear() {
    OrderedItemsViewController::viewWillAppear();
    // The first time is left to viewDidLayout. Later the list moves only if its last item is
    // another one than when it was last shown, so the user's place is kept.
    if (!isOpening_ && !items().isEmpty() && items().last() != newest_) showNewest();
}

void RecentlyPlayedViewController::viewDidLayout() {
    OrderedItemsViewController::viewDidLayout();
    // The size may change several times before the pane has appeared, and each layout needs the
    // end brought in sight again. viewDidAppear ends this.
    if (isOpening_) showNewest();
}

void RecentlyPlayedViewController::showNewest() {
    table()->reload();  // measures the rows at once
    table()->scrollToRow({0, table()->rowCount(0) - 1}, false);
    // In an empty list this is value(-1), which gives an empty item.
    newest_ = items().value(items().size() - 1);
}

void RecentlyPlayedViewController::setEditing(bool editing) {
    OrderedItemsViewController::setEditing(editing);
    showButtons();
}

// While rows are edited, "Clear All" stands at the left.
void RecentlyPlayedViewController::showButtons() {
    QList<QWidget*> buttons{editButton()};
    if (!isEditing()) {
        auto* clearButton = new Button(localized("Clear"), ButtonStyle::Bar);
        connect(clearButton, &Button::tapped, this, [this, clearButton] { askToClear(clearButton); });
        buttons.append(clearButton);
    }
    setRightItems(buttons);
}

QList<PlaylistItem> RecentlyPlayedViewController::readItems() {
    QList<PlaylistItem> items = itemsOf(recentStore().list());
    // An item can be known as unlocked, known as locked, or still undecided. The locked ones go
    // first, so that what is left tells whether something may yet appear. Of one item of each
    // kind, two remain here, and the unlocked one after the next step.
    items.removeIf([this](const PlaylistItem& item) { return unlocked_.lacks(addressOf(item)); });
    const bool areComing = !items.isEmpty();  // unless their disks say that they are locked
    items.removeIf([this](const PlaylistItem& item) { return !unlocked_.has(addressOf(item)); });
    if (areComing)
        setEmptyText(localized("Loading..."));
    else
        setEmptyText(localized("Nothing played yet"), localized("Films and music that you play appear here."));
    return items;
}

bool RecentlyPlayedViewController::changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) {
    return recentStore().changeList([&](QVariantList& records) {
        QList<PlaylistItem> hidden, items;
        // Undecided items count as hidden too, so an edit made while disks are still being asked
        // loses nothing. Hidden items move to the front: from a, H, b without a comes H, b, and
        // the newest shown item stays last.
        for (const PlaylistItem& item : itemsOf(records))
            (unlocked_.has(addressOf(item)) ? items : hidden).append(item);
        edit(items);
        records.clear();
        for (const PlaylistItem& item : hidden + items)  // what isn't shown comes back when its folder is unlocked
            records.append(QVariantMap{{"RecentPlayedName", item.title}, {"RecentPlayedUrl", item.address}});
    });
}

// Goes past changeItems, which would put the hidden items back.
bool RecentlyPlayedViewController::clearItems() {
    return recentStore().setList({});
}

void RecentlyPlayedViewController::askToClear(QWidget*) {
    auto* alert = new Alert(localized("Clear this list? The files stay."), {}, {localized("Cancel"), localized("OK")});
    alert->setDangerButton(1);
    connect(alert, &Alert::answered, this, [this](int button) {
        // "Cancel" comes first in this alert, so "OK" is 1.
        if (button == 1) clear();
    });
    alert->show(view());
}
