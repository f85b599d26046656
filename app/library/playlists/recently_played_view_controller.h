#pragma once

#include "app/library/playlists/ordered_items_view_controller.h"
#include "app/shell/lock_watch.h"

// What was played lately, the newest last. What lies in locked folders is left out.
class RecentlyPlayedViewController : public OrderedItemsViewController {
    Q_OBJECT
  public:
    RecentlyPlayedViewController();
    void setEditing(bool editing) override;

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;
    void viewDidAppear() override { isOpening_ = false; }
    QList<PlaylistItem> readItems() override;
    bool changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) override;
    bool clearItems() override;  // also what isn't shown
    void askToClear(QWidget* button) override;

  private:
    void showButtons();
    void showNewest();

    bool isOpening_ = true;
    PlaylistItem newest_;  // when it was last brought in sight
    UnlockedFiles unlocked_;
};
