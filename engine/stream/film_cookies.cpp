/*
 * Keeps the cookies that servers set, in one map under a mutex, and writes them out again for each
 * server that may see them. Entries are keyed by host or domain and name, so a newer value
 * replaces the older one.
 */
#include "engine/stream/film_cookies.h"

#include "engine/base/text.h"

namespace {

constexpr const char* ours = "; known";

bool is_within(const std::string& host, const std::string& domain) {
    return host == domain || host.ends_with("." + domain);
}

}  // namespace

std::string film_cookies::line(const std::string& text, const address_t& server) {
    return text + "; path=/; domain=" + server.server() + ours + '\n';
}

void film_cookies::take(const address_t& server, const std::string& lines) {
    const std::string host = lower_case(server.host);
    const std::lock_guard lock(mutex_);
    for (const std::string& line : split(lines, '\n')) {
        const std::vector<std::string> parts = split(line, ';');
        const std::string text(trimmed(parts[0]));
        // Lines that end with our mark came from line() and are only handed back. Taken again,
        // their "domain=" would turn a cookie for one host into one for its whole domain.
        if (text.find('=') == text.npos || line.ends_with(ours)) continue;
        std::string domain;
        bool needs_tls = false;
        for (const std::string& part : parts) {
            const std::string trait = lower_case(trimmed(part));
            needs_tls |= trait == "secure";
            if (trait.starts_with("domain=")) domain = trait.substr(trait.starts_with("domain=.") ? 8 : 7);
        }
        // "a.films.example" may set a cookie for "films.example", but not for "example", which has
        // no dot, nor for "b.films.example".
        if (domain.empty() || domain == host || (domain.find('.') != domain.npos && is_within(host, domain)))
            cookies_[{domain.empty() ? host : domain, text.substr(0, text.find('='))}] = {text, !domain.empty(),
                                                                                          needs_tls};
    }
}

std::string film_cookies::shown_to(const address_t& server) const {
    const std::string host = lower_case(server.host);
    const std::lock_guard lock(mutex_);
    std::string lines;
    for (const auto& [key, cookie] : cookies_) {
        const bool may_see = cookie.is_for_domain ? is_within(host, key.first) : host == key.first;
        if (may_see && (!cookie.needs_tls || server.scheme == "https")) lines += line(cookie.text, server);
    }
    return lines;
}
