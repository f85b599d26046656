#pragma once

#include "app/store/feed_list_controller.h"

class SearchBar;

// Looks for music or films. Nothing is asked of the store before the search key.
class StoreSearchViewController : public FeedListController {
    Q_OBJECT
  public:
    explicit StoreSearchViewController(StoreContentType searchType);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    const StoreContentType searchType_;
    SearchBar* searchBar_ = nullptr;
};
