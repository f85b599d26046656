/*
 * Finds SMB hosts in two stages and offers them as one list. startSearch() empties the list and
 * asks NetBIOS on a background thread; only when that answer is in does Bonjour start, whose later
 * finds reach listeners through the same changed() signal. hosts() merges both on each call. The
 * last holder's release keeps the list in lastFound, from which the next object starts.
 */
#include "app/network/smb/discovered_hosts.h"

#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_encoding.h"
#include "platform/net/netbios.h"
#include "platform/net/service_browser.h"

namespace {

// recordFor() compares these by pointer, so callers must pass these very arrays and not an equal
// literal.
constexpr char byBonjour[] = "0", byNetBios[] = "1";

// No search can run while a share is in use, and the servers mustn't seem gone when the pane is opened meanwhile.
QList<ServerRecord> lastFound;

// NetBIOS doesn't say which code page a name is in. The likeliest is the one that PCs use for the user's language,
// which its translations name.
QString readable(const QString& netBiosName) {
    return TextEncodings::decode(netBiosName.toLatin1(), localized("CP850").toLatin1()).value_or(netBiosName);
}

// hostname keeps the name as it was received, even where the title is decoded, because remembered
// logins are looked up by it.
ServerRecord recordFor(const QString& name, const QHostAddress& address, const char* discoveredBy) {
    return {.type = "SAMBA",
            .title = discoveredBy == byNetBios ? readable(name) : name,
            .host = address.toString(),
            .port = "139",
            .hostname = name,
            .discoveredBy = discoveredBy};
}

QList<ServerRecord> askNetBios(std::stop_token stop) {
    const QStringList names = NetBios::findHosts(stop);
    const QMap<QString, QHostAddress> addresses = NetBios::findAddresses(names, stop);
    QList<ServerRecord> hosts;
    // A name for which no address was found is dropped, since the record's host is its address.
    for (const QString& name : names) {
        if (addresses.contains(name)) hosts.append(recordFor(name, addresses[name], byNetBios));
    }
    return hosts;
}

}  // namespace

std::shared_ptr<DiscoveredHosts> DiscoveredHosts::shared() {
    static std::weak_ptr<DiscoveredHosts> living;
    std::shared_ptr<DiscoveredHosts> hosts = living.lock();
    // make_shared can't reach the private constructor. The weak pointer lets the object die with
    // its last holder.
    if (!hosts) hosts.reset(new DiscoveredHosts);
    living = hosts;
    return hosts;
}

DiscoveredHosts::DiscoveredHosts() : netBiosHosts_(lastFound) {}

DiscoveredHosts::~DiscoveredHosts() {
    // In the middle of a run the list is empty, and saving it would wipe out what was known
    // before.
    if (!loading_) lastFound = hosts();
    stop_.request_stop();
}

QList<ServerRecord> DiscoveredHosts::hosts() const {
    QList<ServerRecord> hosts = netBiosHosts_;
    if (!bonjour_) return hosts;
    for (const ServiceBrowser::Service& service : bonjour_->services()) {
        if (!std::ranges::count(hosts, service.address.toString(), &ServerRecord::host))
            hosts.append(recordFor(service.name, service.address, byBonjour));
    }
    return hosts;
}

void DiscoveredHosts::startSearch() {
    if (loading_) return;
    loading_.emplace(SmbState::isLoading);
    netBiosHosts_.clear();
    bonjour_.reset();
    emit changed();
    runInBackground(
        this, [stop = stop_.get_token()] { return askNetBios(stop); },
        [this](const QList<ServerRecord>& hosts) {
            netBiosHosts_ = hosts;
            startBonjour();
            // Ends before the signal, so that listeners who ask isLoading() get false.
            loading_.reset();
            emit changed();
        });
}

void DiscoveredHosts::startBonjour() {
    bonjour_ = std::make_unique<ServiceBrowser>("_smb._tcp");
    connect(bonjour_.get(), &ServiceBrowser::changed, this, &DiscoveredHosts::changed);
}
