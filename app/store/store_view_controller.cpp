#include "app/store/store_view_controller.h"

#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/ui/controls/controls.h"

StoreViewController::StoreViewController(const QList<ViewController*>& viewControllers)
    : segmentedControl_(new SegmentedControl) {
    setTitle("iTunes");
    setNarrow(true);
    QStringList titles;
    for (ViewController* child : viewControllers) {
        connect(child, &ViewController::titleChanged, this, [this, index = int(titles.size())](const QString& title) {
            segmentedControl_->setTitle(index, title);
            emit barChanged();
        });
        titles.append(child->title());
        addChild(child);
    }
    segmentedControl_->setTitles(titles);
    segmentedControl_->setSelected(selectedIndex_);
    connect(segmentedControl_, &SegmentedControl::tapped, this, &StoreViewController::segmentTapped);
    setTitleView(segmentedControl_);
}

void StoreViewController::viewDidLoad() {
    showSelected();
}

void StoreViewController::viewDidLayout() {
    selectedViewController()->view()->setGeometry(view()->rect());
}

void StoreViewController::showSelected() {
    ViewController* child = selectedViewController();
    child->view()->setParent(view());
    viewDidLayout();
    child->view()->show();
    showChild(child);
}

void StoreViewController::segmentTapped(int index) {
    if (index == selectedIndex_) return;
    hideChild(selectedViewController());
    selectedViewController()->view()->hide();
    selectedIndex_ = index;
    showSelected();
    SharedState::shared()->rootController()->panesController()->closePanesAfter(this);
}
