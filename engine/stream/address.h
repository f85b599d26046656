// Addresses of remote files: SCHEME://USER:PASSWORD@HOST:PORT/PATH
#pragma once
#include <string>
#include <string_view>

struct address_t {
    std::string scheme;  // in small letters
    std::string user, password;
    bool has_user = false, has_password = false;
    std::string host;  // without the brackets of an IPv6 address
    int port = -1;     // -1 when not given
    std::string path;  // all the rest, from the first "/" or "?"; as it stands

    static address_t parse(const std::string& url);
    std::string text() const;    // user and password percent-encoded
    std::string server() const;  // host and port, as they stand there

    // Takes user and password from the store of credentials when the address lacks the password. They are asked for by
    // scheme, host and port, and used only when the address names no other user.
    void complete_credentials();
};

bool has_scheme(std::string_view address);

// What a document at this address, with a scheme, means by a reference without one.
std::string address_beside(const std::string& document, const std::string& reference);

std::string percent_decoded(const std::string& text);
std::string percent_encoded(const std::string& text);  // all but letters, digits and "-._~"
// The name on the disk of a file's address or name. Addresses come both as they should be, with "%20", and as plain
// names behind "file://".
std::string local_path(const std::string& url);
