/*
 * Adds the affiliate's mark to a store link, in one of two forms that depend on the country in
 * use.
 */
#include "app/store/feeds/store_item.h"

#include "app/store/feeds/store_configuration.h"
#include "app/store/feeds/store_country_choice.h"

QString StoreItem::makeAffiliateLink(const QString& link) {
    const StoreConfiguration& store = StoreConfiguration::current();
    const bool isTradeDouble = StoreCountryChoice::partnerCountries().contains(StoreCountryChoice::chosenCode());
    const QString& affiliate = isTradeDouble ? store.storeAffiliateUserID : store.storeAffiliateToken;
    if (link.isEmpty() || affiliate.isEmpty()) return link;
    // Both forms start with &, so the link must already have a query, as in "?id=1".
    return link + (isTradeDouble ? "&partnerId=2003&tduid=" : "&at=") + affiliate;
}
