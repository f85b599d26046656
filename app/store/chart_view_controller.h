#pragma once

#include "app/store/feed_list_controller.h"

// A chart, an album feed, or the chart of one genre.
class ChartViewController : public FeedListController {
    Q_OBJECT
  public:
    explicit ChartViewController(StoreContentType contentType, const std::optional<StoreGenre>& genre = {});

  protected:
    void viewDidLoad() override;

  private:
    const StoreContentType contentType_;
    const std::optional<StoreGenre> genre_;
};
