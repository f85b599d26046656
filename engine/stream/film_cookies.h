// What servers give the player to show again while it fetches a film. Each sees its own, and what others of its domain
// have meant for all of it. Any thread.
#pragma once
#include <map>
#include <mutex>
#include <string>

#include "engine/stream/address.h"

class film_cookies {
  public:
    void take(const address_t& server, const std::string& lines);  // as in "Set-Cookie", one a line
    std::string shown_to(const address_t& server) const;           // lines for FFmpeg

    // One of them, from "name=value". FFmpeg gives them back with what the server has set.
    static std::string line(const std::string& text, const address_t& server);

  private:
    struct cookie {
        std::string text;
        bool is_for_domain = false, needs_tls = false;
    };
    mutable std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, cookie> cookies_;  // by host or domain, and name
};
