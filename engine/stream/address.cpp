#include "engine/stream/address.h"

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "engine/base/player_bridge.h"
#include "engine/base/text.h"

namespace {

int hex_value(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c = char(c | 0x20);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

}  // namespace

std::string percent_decoded(const std::string& text) {
    std::string result;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '%' && i + 2 < text.size() && hex_value(text[i + 1]) >= 0 && hex_value(text[i + 2]) >= 0) {
            result += char(hex_value(text[i + 1]) << 4 | hex_value(text[i + 2]));
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

std::string percent_encoded(const std::string& text) {
    std::string result;
    for (const char c : text) {
        if (isalnum(uint8_t(c)) || (c && strchr("-._~", c))) {
            result += c;
        } else {
            const char* const digits = "0123456789ABCDEF";
            result += {'%', digits[uint8_t(c) >> 4], digits[uint8_t(c) & 15]};
        }
    }
    return result;
}

bool has_scheme(std::string_view address) {
    const size_t end = address.find("://");
    return end != address.npos && end > 0 && std::ranges::all_of(address.substr(0, end), [](unsigned char c) {
               return std::isalnum(c) || c == '+' || c == '-' || c == '.';
           });
}

std::string address_beside(const std::string& document, const std::string& reference) {
    const size_t host = document.find("://") + 3;
    const std::string address = document.substr(0, document.find_first_of("?#", host));
    const size_t path = std::min(address.find('/', host), address.size());
    if (reference.starts_with("//")) return address.substr(0, host - 2) + reference;
    if (reference.starts_with('/')) return address.substr(0, path) + reference;
    if (reference.starts_with('?')) return address + reference;
    return path == address.size() ? address + "/" + reference : address.substr(0, address.rfind('/') + 1) + reference;
}

address_t address_t::parse(const std::string& url) {
    address_t result;
    const size_t scheme_end = url.find("://");
    if (scheme_end == url.npos) return result;
    result.scheme = lower_case(url.substr(0, scheme_end));

    const size_t start = scheme_end + 3;
    const size_t end = std::min(url.find_first_of("/?#", start), url.size());
    std::string server = url.substr(start, end - start);
    result.path = url.substr(end);
    if (const size_t at = server.rfind('@'); at != server.npos) {
        const std::string login = server.substr(0, at);
        server.erase(0, at + 1);
        const size_t colon = login.find(':');
        result.has_user = true;
        result.user = percent_decoded(login.substr(0, colon));
        if (colon != login.npos) {
            result.has_password = true;
            result.password = percent_decoded(login.substr(colon + 1));
        }
    }
    size_t colon = server.rfind(':');
    if (server.starts_with("[")) {
        const size_t bracket = server.find(']');
        result.host = server.substr(1, bracket == server.npos ? bracket : bracket - 1);
        if (bracket == server.npos || colon < bracket) colon = server.npos;
    } else {
        result.host = server.substr(0, colon);
    }
    if (colon != server.npos) {
        const std::string port = server.substr(colon + 1);
        if (!port.empty() && port.size() < 6 && port.find_first_not_of("0123456789") == port.npos) {
            result.port = std::stoi(port);
        }
    }
    return result;
}

std::string address_t::text() const {
    std::string result = scheme + "://";
    if (has_user) {
        result += percent_encoded(user);
        if (has_password) result += ":" + percent_encoded(password);
        result += "@";
    }
    return result + server() + path;
}

std::string address_t::server() const {
    const std::string name = host.find(':') == host.npos ? host : "[" + host + "]";
    return port >= 0 ? name + ":" + std::to_string(port) : name;
}

void address_t::complete_credentials() {
    if (has_password || host.empty()) return;
    const std::string server = port < 0 ? host : host + ":" + std::to_string(port);
    std::string known_user, known_password;
    if (!serverCredentials(scheme, server, known_user, known_password)) return;
    if (has_user && !user.empty() && user != known_user) return;
    user = known_user;
    password = known_password;
    has_user = has_password = true;
}

std::string local_path(const std::string& url) {
    if (!starts_ignoring_case(url, "file://")) return url;
    std::string path = url.substr(7);
    if (path.starts_with("localhost/")) path.erase(0, 9);
    return access(path.c_str(), F_OK) == 0 ? path : percent_decoded(path);
}
