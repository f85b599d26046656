// Extended data services: what a broadcast says of its programme, in packets between the captions.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

class xds_decoder {
  public:
    // Lines for people, when this pair ends a packet that says something new.
    std::vector<std::string> add_pair(uint8_t first, uint8_t second);

  private:
    std::vector<std::string> describe(const std::string& packet) const;

    int class_ = 0, type_ = 0;  // of the packet that is being received
    std::string packet_;
    uint8_t checksum_ = 0;
    std::map<std::pair<int, int>, std::string> known_;  // the last one of each class and type
};
