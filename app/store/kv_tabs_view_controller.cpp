/*
 * Holds several screens in one pane, a segment for each, and shows the selected one. The
 * constructor ties titles and segments together before there is a view; viewDidLoad then shows the
 * first selection, and later taps swap children through showSelected.
 */
#include "app/store/kv_tabs_view_controller.h"

#include "app/shell/root_view_controller.h"
#include "app/shell/stack_scroll_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/ui/controls/controls.h"

KVTabsViewController::KVTabsViewController(const QList<ViewController*>& viewControllers)
    : segmentedControl_(new SegmentedControl) {
    setTitle("iTunes");
    setNarrow(true);
    QStringList titles;
    for (ViewController* child : viewControllers) {
        // The index is taken before the title is appended, so the first child gets 0 and the
        // second 1, as their segments do.
        connect(child, &ViewController::titleChanged, this, [this, index = int(titles.size())](const QString& title) {
            segmentedControl_->setTitle(index, title);
            emit barChanged();
        });
        titles.append(child->title());
        addChild(child);
    }
    segmentedControl_->setTitles(titles);
    segmentedControl_->setSelected(selectedIndex_);
    connect(segmentedControl_, &SegmentedControl::tapped, this, &KVTabsViewController::segmentTapped);
    setTitleView(segmentedControl_);
}

void KVTabsViewController::viewDidLoad() {
    showSelected();
}

void KVTabsViewController::viewDidLayout() {
    selectedViewController()->view()->setGeometry(view()->rect());
}

void KVTabsViewController::showSelected() {
    ViewController* child = selectedViewController();
    child->view()->setParent(view());
    // Only the selected view is laid out on a resize, so one that was hidden may have an old size.
    viewDidLayout();
    child->view()->show();
    showChild(child);
}

void KVTabsViewController::segmentTapped(int index) {
    if (index == selectedIndex_) return;
    // Must come before selectedIndex_ changes, while the old child is still the selected one.
    hideChild(selectedViewController());
    selectedViewController()->view()->hide();
    selectedIndex_ = index;
    showSelected();
    // The panes after this one were opened from the tab that has just been left.
    VesmiraAppDelegate::sharedAppDelegate()->rootController()->stackScrollViewController()->closePanesAfter(this);
}
