// Which page an address was opened from, as web browsers tell its server. Any thread.
#pragma once
#include <string>

// For the header of that name: another site learns the page's site alone, its own one the page too, but never what was
// asked there. Empty when nothing may be told.
std::string referrerFor(const std::string& page, const std::string& address);
