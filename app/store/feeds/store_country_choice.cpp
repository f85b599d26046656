/*
 * Stores only the name of the chosen country and derives its code and storefront from the
 * storeCountries table each time they are asked for. A new choice therefore takes effect with the
 * next address that is built.
 */
#include "app/store/feeds/store_country_choice.h"

#include <QLocale>

#include "app/data/ui_state.h"
#include "app/store/feeds/store_countries.h"

namespace {

constexpr char selectedKey[] = "KVCountrySelectedKey";

// The name must match exactly, case included; a default StoreCountry stands for an unknown one.
StoreCountry countryNamed(const QString& name) {
    for (const StoreCountry& country : storeCountries) {
        if (name == country.name) return country;
    }
    return {};
}

}  // namespace

QStringList StoreCountryChoice::countryNames() {
    QStringList names;
    for (const StoreCountry& country : storeCountries) names.append(country.name);
    return names;
}

QString StoreCountryChoice::codeOf(const QString& name) {
    return countryNamed(name).code;
}

QString StoreCountryChoice::nameOfCountry(const QString& code) {
    for (const StoreCountry& country : storeCountries) {
        if (code.compare(country.code, Qt::CaseInsensitive) == 0) return country.name;
    }
    return {};
}

QString StoreCountryChoice::storefrontOf(const QString& name) {
    return countryNamed(name).storefrontID;
}

// contains() minds the case, so a code here has to be spelt as codeOf() gives it.
const QSet<QString>& StoreCountryChoice::partnerCountries() {
    static const QSet<QString> codes{"ar", "at", "be", "br", "cl", "co", "cr", "dk", "sv", "fi",
                                     "fr", "de", "hn", "ie", "it", "lt", "nl", "no", "pa", "py",
                                     "pe", "pl", "pt", "ru", "es", "se", "ch", "gb"};
    return codes;
}

QString StoreCountryChoice::chosenName() {
    // A stored name wins even if the table lacks it; its code and storefront are empty then.
    if (const QVariant chosen = uiState().value(selectedKey); chosen.isValid()) return chosen.toString();
    // The territory's code is in upper case, such as "GB", which nameOfCountry() doesn't mind. A
    // region that the table lacks falls to "USA".
    const QString region = nameOfCountry(QLocale::territoryToCode(QLocale().territory()));
    return region.isEmpty() ? "USA" : region;
}

QString StoreCountryChoice::chosenCode() {
    return codeOf(chosenName());
}

QString StoreCountryChoice::chosenStorefront() {
    return storefrontOf(chosenName());
}

void StoreCountryChoice::chooseCountry(const QString& name) {
    // An empty name leaves the earlier choice in place.
    if (!name.isEmpty()) uiState().setValue(selectedKey, name);
}
