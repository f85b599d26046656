/*
 * Lists the countries of the store with flags and a check mark on the chosen one. Rows keep the
 * English names, which StoreCountryChoice works with, and are localized only for display and
 * sorting. A tap stores the choice, reads it back to place the mark and then announces the change.
 */
#include "app/store/country_view_controller.h"

#include <QCollator>
#include <QFontDatabase>
#include <QPainter>

#include "app/store/feeds/store_country_choice.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

// The emoji font joins a country's two letters, written as regional indicators, into its flag.
Icon flagOf(const QString& code, double pixelRatio) {
    constexpr char family[] = "Noto Color Emoji";
    constexpr char32_t indicatorA = 0x1F1E6;
    static const bool hasFont = QFontDatabase::hasFamily(family);
    // Without the font there is no icon, instead of two boxed letters.
    if (!hasFont) return {};
    std::u32string letters;
    // Expects lower-case codes: "us" gives 0x1F1E6 + 20 and 0x1F1E6 + 18, the indicators U and S.
    for (const QChar letter : code) letters += char32_t(indicatorA + letter.unicode() - 'a');
    // Drawn in device pixels to stay sharp: a ratio of 2 gives 72 by 72.
    QImage flag(QSize(36, 36) * pixelRatio, QImage::Format_ARGB32_Premultiplied);
    flag.fill(Qt::transparent);
    QFont font(family);
    font.setPixelSize(qRound(measure::icon * pixelRatio));
    QPainter painter(&flag);
    painter.setFont(font);
    painter.drawText(flag.rect(), Qt::AlignCenter, QString::fromStdU32String(letters));
    painter.end();
    return flag;
}

// The store's order is that of the English names.
QStringList countriesAsShown() {
    QStringList names = StoreCountryChoice::countryNames();
    if (preferredLanguage() == u"en") return names;
    const QCollator order{QLocale(preferredLanguage())};
    // The favourites at the front keep their places; only the rest is sorted, by the names that
    // the user reads.
    std::sort(names.begin() + StoreCountryChoice::favourites, names.end(),
              [&](const QString& a, const QString& b) { return order(localized(a), localized(b)); });
    return names;
}

}  // namespace

// markedRow_ is looked up in countries_, which must therefore stay declared before it.
CountryViewController::CountryViewController()
    : StoreTableViewController(localized("Country or Region")),
      countries_(countriesAsShown()),
      markedRow_(int(countries_.indexOf(StoreCountryChoice::chosenName()))) {}

// A country that only the device's region suggested counts as chosen once it has been seen here.
CountryViewController::~CountryViewController() {
    // value() yields an empty text when the mark is -1, where indexing would be out of range.
    StoreCountryChoice::chooseCountry(countries_.value(markedRow_));
}

void CountryViewController::viewDidLayout() {
    StoreTableViewController::viewDidLayout();
    // Scrolls to the mark once; later layouts must not pull the list away from where the user has
    // moved it.
    if (markedRow_ >= 0 && !std::exchange(hasShownMark_, true)) tableView()->scrollToRow({0, markedRow_}, false);
}

TableCell* CountryViewController::cellForRow(TableView& table, RowIndex row) {
    const QString& name = countries_[row.row];
    auto* cell = table.cell();
    cell->setText(localized(name));
    cell->setIcon(flagOf(StoreCountryChoice::codeOf(name), table.devicePixelRatioF()));
    cell->setAccessory(Accessory::Check);
    cell->setChecked(row.row == markedRow_);
    return cell;
}

void CountryViewController::rowTapped(RowIndex row) {
    StoreCountryChoice::chooseCountry(countries_[row.row]);
    markedRow_ = int(countries_.indexOf(StoreCountryChoice::chosenName()));  // the disk may have refused
    tableView()->deselect();
    tableView()->reload();
    // Posted last, when the choice and the mark are settled.
    NotificationCenter::defaultCenter().post(StoreCountryChoice::countryChanged);
}
