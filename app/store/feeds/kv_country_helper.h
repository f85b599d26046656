#pragma once

#include <QSet>
#include <QStringList>

// The countries of the store, and the one that the user shops in. What isn't known is an empty text. Any thread.
class KVCountryHelper {
  public:
    static QStringList getAllCountryArray();  // in English, as they are stored
    static constexpr int favourites = 24;     // which come first there
    static QString getCountryCodeFromName(const QString& name);
    static QString getCountryNameFromeCode(const QString& code);  // in either case
    static QString getStorefrontIDFromCountryName(const QString& name);

    // The codes of the countries that each affiliate network serves.
    static const QSet<QString>& getTradeDoubleCountrySet();
    static const QSet<QString>& getLinkShareCountrySet();
    static const QSet<QString>& getDGMCountrySet();

    // The one chosen last; until then the device's region, or "USA".
    static QString getLastCountryName();
    static QString getLastCountryCode();
    static QString getLastStorefrontID();
    static void saveCountryName(const QString& name);  // the caller posts countryChanged

    static constexpr char countryChanged[] = "KVCountryChanged";
};
