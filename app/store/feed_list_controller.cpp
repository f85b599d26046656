#include "app/store/feed_list_controller.h"

#include <QDesktopServices>

#include "app/store/lists/network_image_view.h"

namespace {

// The link comes from the network, and the desktop would open a file or start a program for other schemes.
void openStorePage(const QString& link) {
    const QUrl url(link);
    if (QStringList{"http", "https", "itms", "itmss"}.contains(url.scheme())) QDesktopServices::openUrl(url);
}

}  // namespace

FeedListController::~FeedListController() {
    NetworkImageView::forgetPictures();
}

void FeedListController::rowTapped(RowIndex row) {
    openStorePage(static_cast<StoreItemRows*>(dataSource())->model().feeds()[row.row]->URL);
    tableView()->deselect();
}
