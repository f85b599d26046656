#pragma once

#include "app/store/store_list_controller.h"

// A list of things to buy: a tap opens one's page in the store. Its source is a StoreItemRows.
class FeedListController : public StoreListController {
    Q_OBJECT
  public:
    ~FeedListController() override;

  protected:
    using StoreListController::StoreListController;

  private:
    void rowTapped(RowIndex row) override;
};
