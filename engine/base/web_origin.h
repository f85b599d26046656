#pragma once
#include <string>

// Where a film of the web comes from, as far as servers may know.
struct web_origin {
    std::string site;     // that led there: they are told
    std::string cookies;  // an address whose site sees the web browser's cookies; empty when none does
};
