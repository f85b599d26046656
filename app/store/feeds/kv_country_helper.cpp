/*
 * Translates between the names, codes and storefront IDs in the table storeCountries, and keeps
 * the user's country in the UI state. The English name is what gets stored; the last code and
 * storefront ID are derived from it at each call, so they can't disagree with it.
 */
#include "app/store/feeds/kv_country_helper.h"

#include <QLocale>

#include "app/data/ui_state.h"
#include "app/store/feeds/store_countries.h"

namespace {

constexpr char selectedKey[] = "KVCountrySelectedKey";

// The name must match exactly, including case. An unknown one gives a value-initialised record.
StoreCountry countryNamed(const QString& name) {
    for (const StoreCountry& country : storeCountries) {
        if (name == country.name) return country;
    }
    return {};
}

}  // namespace

// In the table's order, on which the count of favourites in the header relies.
QStringList KVCountryHelper::getAllCountryArray() {
    QStringList names;
    for (const StoreCountry& country : storeCountries) names.append(country.name);
    return names;
}

QString KVCountryHelper::getCountryCodeFromName(const QString& name) {
    return countryNamed(name).code;
}

QString KVCountryHelper::getCountryNameFromeCode(const QString& code) {
    for (const StoreCountry& country : storeCountries) {
        // Case is ignored because QLocale gives codes in capitals, such as "DE".
        if (code.compare(country.code, Qt::CaseInsensitive) == 0) return country.name;
    }
    return {};
}

QString KVCountryHelper::getStorefrontIDFromCountryName(const QString& name) {
    return countryNamed(name).storefrontID;
}

// Lower-case codes, and contains() minds the case, so they must be spelt as in storeCountries.
const QSet<QString>& KVCountryHelper::getTradeDoubleCountrySet() {
    static const QSet<QString> codes{"ar", "at", "be", "br", "cl", "co", "cr", "dk", "sv", "fi",
                                     "fr", "de", "hn", "ie", "it", "lt", "nl", "no", "pa", "py",
                                     "pe", "pl", "pt", "ru", "es", "se", "ch", "gb"};
    return codes;
}

const QSet<QString>& KVCountryHelper::getLinkShareCountrySet() {
    static const QSet<QString> codes{"us", "ca"};
    return codes;
}

const QSet<QString>& KVCountryHelper::getDGMCountrySet() {
    static const QSet<QString> codes{"au", "nz"};
    return codes;
}

QString KVCountryHelper::getLastCountryName() {
    // A stored name wins even if the table doesn't have it; its code is then looked up in vain.
    if (const QVariant chosen = uiState().value(selectedKey); chosen.isValid()) return chosen.toString();
    const QString region = getCountryNameFromeCode(QLocale::territoryToCode(QLocale().territory()));
    // A region that isn't among the store's countries ends up as "USA".
    return region.isEmpty() ? "USA" : region;
}

QString KVCountryHelper::getLastCountryCode() {
    return getCountryCodeFromName(getLastCountryName());
}

QString KVCountryHelper::getLastStorefrontID() {
    return getStorefrontIDFromCountryName(getLastCountryName());
}

void KVCountryHelper::saveCountryName(const QString& name) {
    // An empty name leaves the earlier choice in place.
    if (!name.isEmpty()) uiState().setValue(selectedKey, name);
}
