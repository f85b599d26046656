#include "app/network/web/browser_bar.h"

#include "platform/foundation/localization.h"

namespace {

constexpr int gap = measure::unit, fieldHeight = 36, searchWidth = 160;
constexpr int besideButtons = 300;  // from here on there is room for an address

}  // namespace

BrowserBar::BrowserBar(QWidget* parent)
    : View(parent),
      backButton(new Button("back", localized("Back"), ButtonStyle::Bar, this)),
      forwardButton(new Button("disclosure", localized("Next Page"), ButtonStyle::Bar, this)),
      bookmarkButton(new Button("bookmark", localized("Bookmark"), ButtonStyle::Bar, this)),
      urlField(new TextField(this)),
      searchField(new TextField(this)),
      refreshButton(new Button("refresh", localized("Refresh"), ButtonStyle::Bar, this)),
      busy_(new ActivityIndicator(ActivityIndicator::Size::Small, this)),
      line_(new Separator(this)) {
    urlField->setAccessibleName(localized("Address"));
    urlField->setPlaceholder(localized("Address"));
    urlField->setKeyboard(Keyboard::Url);
    urlField->setClearButton(true);
    searchField->setAccessibleName(localized("Search"));
    searchField->setPlaceholder("Google");
    searchField->setLeadingIcon("search");
    searchField->hide();
    for (TextField* field : {urlField, searchField}) field->setSelectsOnBegin(true);
    refreshButton->setIconSize(20);
}

void BrowserBar::setHasSearch(bool hasSearch) {
    hasSearch_ = hasSearch;
    searchField->setVisible(hasSearch);
    setNeedsLayout();
}

void BrowserBar::setLoading(bool loading) {
    refreshButton->setVisible(!loading);
    loading ? busy_->start() : busy_->stop();
}

int BrowserBar::heightForWidth(int width) const {
    const int fieldsBelow = int(width < besideButtons) + int(hasSearch_ && width < measure::narrow);
    return measure::bar + fieldsBelow * measure::touch;
}

void BrowserBar::layoutChildren() {
    constexpr int buttonTop = (measure::bar - measure::touch) / 2, fieldTop = (measure::bar - fieldHeight) / 2;
    int left = gap, right = width() - gap, below = measure::bar;
    const auto placeBelow = [&](TextField* field) {
        field->setGeometry(measure::margin, below, width() - 2 * measure::margin, fieldHeight);
        below += measure::touch;
    };
    for (Button* button : {backButton, forwardButton, bookmarkButton}) {
        button->setGeometry(left, buttonTop, measure::touch, measure::touch);
        left += measure::touch;
    }
    if (width() < besideButtons) placeBelow(urlField);
    if (hasSearch_ && width() < measure::narrow) {
        placeBelow(searchField);
    } else if (hasSearch_) {
        right = width() - measure::margin - searchWidth;
        searchField->setGeometry(right, fieldTop, searchWidth, fieldHeight);
    }
    right -= measure::touch;
    refreshButton->setGeometry(right, buttonTop, measure::touch, measure::touch);
    busy_->setGeometry(refreshButton->geometry().adjusted(12, 12, -12, -12));
    if (width() >= besideButtons) urlField->setGeometry(left + gap, fieldTop, right - left - gap, fieldHeight);
    line_->setGeometry(0, height() - 1, width(), 1);
}
