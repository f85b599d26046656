#pragma once

#include <QSet>
#include <QStringList>

// The countries of the store, and the one that the user shops in. What isn't known is an empty text. Any thread.
class StoreCountryChoice {
  public:
    static QStringList countryNames();     // in English, as they are stored
    static constexpr int favourites = 24;  // which come first there
    static QString codeOf(const QString& name);
    static QString nameOfCountry(const QString& code);  // in either case
    static QString storefrontOf(const QString& name);

    // The codes of the countries that the affiliate network serves.
    static const QSet<QString>& partnerCountries();

    // The one chosen last; until then the device's region, or "USA".
    static QString chosenName();
    static QString chosenCode();
    static QString chosenStorefront();
    static void chooseCountry(const QString& name);  // the caller posts countryChanged

    static constexpr char countryChanged[] = "StoreCountryChanged";
};
