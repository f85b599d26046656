#include "app/store/store_search_view_controller.h"

#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"

StoreSearchViewController::StoreSearchViewController(StoreContentType searchType)
    : FeedListController(localized("Search")), searchType_(searchType) {}

void StoreSearchViewController::viewDidLoad() {
    FeedListController::viewDidLoad();
    tableView()->setEmptyText(localized("Search the store"), localized("Type a title or a name above."));
    searchBar_ = new SearchBar(view());
    connect(searchBar_, &SearchBar::searched, this, [this](const QString& term) {
        if (term.trimmed().isEmpty()) return;
        setDataSource(std::make_unique<StoreItemRows>(searchType_, term), CachePolicy::network);
        searchBar_->endEditing();
    });
}

void StoreSearchViewController::viewDidLayout() {
    constexpr int gap = 2 * measure::unit;
    searchBar_->setGeometry(measure::margin, gap, view()->width() - 2 * measure::margin, measure::touch);
    tableView()->setGeometry(view()->rect().adjusted(0, measure::touch + 2 * gap, 0, 0));
}
