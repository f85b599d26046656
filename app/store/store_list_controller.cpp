/*
 * Connects a data source to the table, the refresh header and the activity indicator. Setting a
 * source starts its load; each change of the model then leads to showState, which derives all
 * three from the model's state and the row count.
 */
#include "app/store/store_list_controller.h"

#include "app/store/lists/refresh_header.h"
#include "platform/foundation/localization.h"

void StoreListController::viewDidLoad() {
    StoreTableViewController::viewDidLoad();
    refreshHeader_ = new RefreshHeader(tableView());
    // Looks up source_ when released, so one connection serves later sources too. The header
    // starts in the state off, so it can't ask before a source has been shown.
    connect(refreshHeader_, &RefreshHeader::released, this, [this] { source_->model().load(CachePolicy::network); });
    activity_ = new ActivityIndicator(ActivityIndicator::Size::Large, tableView());
    connect(tableView(), &View::resized, activity_, [this] {
        QRect place({}, activity_->sizeHint());
        place.moveCenter(tableView()->rect().center() - QPoint(0, measure::row));  // above the table's text
        activity_->setGeometry(place);
    });
}

void StoreListController::setDataSource(std::unique_ptr<StoreDataSource> source, CachePolicy policy) {
    source_ = std::move(source);
    // Connected before loading, so that no change is missed. The former model's connection went
    // with it.
    connect(&source_->model(), &StoreModel::changed, this, &StoreListController::showState);
    source_->model().load(policy);
}

void StoreListController::showState() {
    const StoreModel& model = source_->model();
    // A reload over existing rows leaves them in place and shows progress in the header; without
    // rows, the indicator and the table's text show it.
    const bool loading = model.state() == StoreModel::State::loading, hasRows = source_->rowCount() > 0;
    if (!loading || !hasRows) tableView()->reload();  // first, or the table would ask for rows that are gone
    using enum RefreshHeader::State;
    if (loading) {
        tableView()->setEmptyText(localized("Loading..."));
        refreshHeader_->setState(hasRows ? updating : off, model.loadedTime());
    } else {
        const bool failed = model.state() == StoreModel::State::failed;
        tableView()->setEmptyText(failed ? localized("Connection Error") : source_->titleForEmpty());
        refreshHeader_->setState(hasRows ? ready : offered, model.loadedTime());
    }
    loading && !hasRows ? activity_->start() : activity_->stop();
}
