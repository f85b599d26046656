#include "platform/text/referrer.h"

#include <algorithm>

namespace {

struct WebAddress {
    std::string site, path;  // empty for what is no web page
    bool isSafe = false;
};

WebAddress split(const std::string& address) {
    const bool isSafe = address.starts_with("https://");
    if (!isSafe && !address.starts_with("http://")) return {};
    const size_t host = address.find("://") + 3, path = std::min(address.find_first_of("/?#", host), address.size());
    const size_t login = address.rfind('@', path);
    const size_t server = login == std::string::npos || login < host ? host : login + 1;
    std::string rest = address.substr(path, address.find_first_of("?#", path) - path);
    return {address.substr(0, host) + address.substr(server, path - server), rest.empty() ? "/" : rest, isSafe};
}

}  // namespace

std::string referrerFor(const std::string& page, const std::string& address) {
    const WebAddress from = split(page), to = split(address);
    if (from.site.empty() || to.site.empty() || (from.isSafe && !to.isSafe)) return {};
    return from.site + (from.site == to.site ? from.path : "/");
}
