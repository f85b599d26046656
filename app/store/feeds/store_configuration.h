#pragma once

#include <QString>
#include <chrono>

// What a build says about the store. Change it only before the store is opened.
struct StoreConfiguration {
    QString host = qEnvironmentVariable("VESMIRA_STORE_HOST", "https://itunes.apple.com");  // of all its services
    std::chrono::milliseconds longestSilence = std::chrono::seconds(20);

    // Whom the store credits with a purchase; links stay bare without.
    QString storeAffiliateUserID;
    QString storeAffiliateToken;

    static StoreConfiguration& current() {
        static StoreConfiguration configuration;
        return configuration;
    }
};
