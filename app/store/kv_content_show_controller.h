#pragma once

#include "app/store/feed_list_controller.h"

// A chart, an album feed, or the chart of one genre.
class KVContentShowController : public FeedListController {
    Q_OBJECT
  public:
    explicit KVContentShowController(StoreContentType contentType, const std::optional<KVFeedGenre>& genre = {});

  protected:
    void viewDidLoad() override;

  private:
    const StoreContentType contentType_;
    const std::optional<KVFeedGenre> genre_;
};
