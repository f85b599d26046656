/*
 * Shows what was played lately, leaving out the items for which isGuarded holds. The list is read
 * from a property list and written back to it, and an edit sees only the shown items while the
 * others are put back around it. The right buttons are made anew whenever editing starts or ends.
 * Playing from here belongs to no playlist, which willPlay records for the other panes.
 */
#include "app/library/playlists/smart_playlist_detail.h"

#include "app/data/kavendor_utility.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/layers/alert.h"

namespace {

PropertyList& store() {
    return PropertyList::at(KavendorUtility::recentPlayedFilePath());
}

QList<PlaylistItem> itemsOf(const QVariantList& records) {
    QList<PlaylistItem> items;
    for (const QVariant& one : records) {
        const QVariantMap record = one.toMap();
        // A missing key gives an empty string, and the const map isn't changed by asking.
        items.append({record["RecentPlayedName"].toString(), record["RecentPlayedUrl"].toString()});
    }
    return items;
}

}  // namespace

SmartPlaylistDetail::SmartPlaylistDetail() {
    setTitle(localized("Recently Played"));
    setEmptyText(localized("Nothing played yet"), localized("Films and music that you play appear here."));
}

void SmartPlaylistDetail::viewDidLoad() {
    PlayableListViewController::viewDidLoad();
    // After the base class has loaded its view; setEditing calls it again, because "Clear" is
    // there only while rows aren't edited.
    showButtons();
}

void SmartPlaylistDetail::setEditing(bool editing) {
    PlayableListViewController::setEditing(editing);
    showButtons();
}

// While rows are edited, "Clear All" stands at the left.
void SmartPlaylistDetail::showButtons() {
    QList<QWidget*> buttons{editButton()};
    if (!isEditing()) {
        auto* clearButton = new Button(localized("Clear"), ButtonStyle::Bar);
        connect(clearButton, &Button::tapped, this, [this, clearButton] { askToClear(clearButton); });
        buttons.append(clearButton);
    }
    setRightItems(buttons);
}

QList<PlaylistItem> SmartPlaylistDetail::readItems() {
    QList<PlaylistItem> items = itemsOf(store().list());
    items.removeIf(isGuarded);
    return items;
}

bool SmartPlaylistDetail::changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) {
    return store().changeList([&](QVariantList& records) {
        QList<PlaylistItem> hidden, items;
        // The records come fresh from the store and not from the rows on screen, and are split by
        // the same test that readItems uses, so edit gets what the user can see.
        for (const PlaylistItem& item : itemsOf(records)) (isGuarded(item) ? hidden : items).append(item);
        edit(items);
        // What isn't shown comes back when its folder is unlocked, unless the list was emptied.
        if (!items.isEmpty()) items = hidden + items;
        records.clear();
        for (const PlaylistItem& item : items)
            records.append(QVariantMap{{"RecentPlayedName", item.movieName}, {"RecentPlayedUrl", item.moviePath}});
    });
}

void SmartPlaylistDetail::askToClear(QWidget*) {
    constexpr int clearTag = 7100;
    auto* alert =
        new Alert(localized("Clear this list? The files stay."), {}, {localized("Cancel"), localized("OK")}, clearTag);
    alert->setDangerButton(1);
    connect(alert, &Alert::answered, this, [this](int button) {
        // The buttons are counted from "Cancel", so 1 is "OK".
        if (button == 1) clear();
    });
    alert->show(view());
}

void SmartPlaylistDetail::willPlay(int) {
    VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    // With -1, PlayListDetailViewController finds no playing row, and PlayListViewController marks
    // no playlist, as their positions start at 0.
    application->currentPlaylistIndex = application->currentPlaylistDetailIndex = -1;
}
