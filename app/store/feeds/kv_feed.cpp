/*
 * Appends the affiliate's ID to a store link, in the form that the user's current country calls
 * for.
 */
#include "app/store/feeds/kv_feed.h"

#include "app/store/feeds/kv_country_helper.h"
#include "app/store/feeds/store_configuration.h"

QString KVFeed::makeAffiliateLink(const QString& link) {
    const StoreConfiguration& store = StoreConfiguration::current();
    const bool isTradeDouble =
        KVCountryHelper::getTradeDoubleCountrySet().contains(KVCountryHelper::getLastCountryCode());
    const QString& affiliate = isTradeDouble ? store.storeAffiliateUserID : store.storeAffiliateToken;
    // Without an ID the link stays as it is. Otherwise "de" adds "&partnerId=2003&tduid=" and the
    // user ID, "us" adds "&at=" and the token.
    if (link.isEmpty() || affiliate.isEmpty()) return link;
    return link + (isTradeDouble ? "&partnerId=2003&tduid=" : "&at=") + affiliate;
}
