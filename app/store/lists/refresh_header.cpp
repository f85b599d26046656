/*
 * Follows a list's scrolling to show a pull-to-reload header above its rows. The owner sets the
 * state; each scroll or resize then goes through follow, which decides on visibility, text and
 * place. Letting go after a long enough pull emits released, and the owner is expected to answer
 * with a new state.
 */
#include "app/store/lists/refresh_header.h"

#include <QLocale>

#include "platform/foundation/localization.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/touch/scroll_view.h"

namespace {

constexpr int headerHeight = 60, enoughPull = 65, lineHeight = 18;

}  // namespace

RefreshHeader::RefreshHeader(ScrollView* list)
    : View(list),
      list_(list),
      status_(new Label({}, TextStyle::Section, this)),
      lastUpdated_(new Label({}, TextStyle::Caption, this)) {
    setTouchThrough(true);
    hide();
    for (Label* label : {status_, lastUpdated_}) {
        label->setColor(ColorRole::Secondary);
        label->setAlignment(Qt::AlignCenter);
    }
    connect(list, &ScrollView::scrolled, this, &RefreshHeader::follow);
    connect(list, &View::resized, this, &RefreshHeader::follow);
    connect(list, &ScrollView::dragEnded, this, [this] {
        // While off or updating, a pull is ignored, so a second reload can't be asked for during
        // the first.
        if (isPulledEnough() && (state_ == State::ready || state_ == State::offered)) emit released();
    });
}

void RefreshHeader::setState(State state, const QDateTime& lastUpdated) {
    state_ = state;
    lastUpdated_->setText(lastUpdated.isValid()
                              ? localized("Last updated: %1").arg(QLocale().toString(lastUpdated, QLocale::ShortFormat))
                              : localized("Last updated: never"));
    // The inset keeps the header in view after the finger has gone; other states let the list
    // close.
    list_->setTopInset(state == State::updating ? headerHeight : 0);
    // A new state needn't move the list, so no scroll signal can be counted on.
    follow();
}

bool RefreshHeader::isPulledEnough() const {
    // The offset is negative when the list is pulled below its top: -65 is enough, -64 isn't.
    return -list_->offset().y() >= enoughPull;
}

void RefreshHeader::follow() {
    const int pull = qRound(-list_->offset().y());
    const bool seen = state_ == State::offered || (state_ != State::off && pull > 0);
    setVisible(seen);
    if (!seen) return;
    if (state_ == State::updating) {
        status_->setText(localized("Updating..."));
    } else {
        status_->setText(isPulledEnough() && list_->isDragging() ? localized("Release to update...")
                                                                 : localized("Pull down to update..."));
    }
    // Normally the lower edge moves with the first row: a pull of 40 puts the top at 40 - 60 =
    // -20. When offered there are no rows to sit above, so the header starts at the list's own
    // top.
    setGeometry(0, state_ == State::offered ? pull : pull - headerHeight, list_->width(), headerHeight);
    status_->setGeometry(0, headerHeight / 2 - lineHeight, width(), lineHeight);
    lastUpdated_->setGeometry(0, headerHeight / 2, width(), lineHeight);
}
