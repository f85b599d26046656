// Folders of this device that ask for a passcode. No list that lies elsewhere leads there; whoever has got to one that
// lies in such a folder has the passcode.
#pragma once
#include <filesystem>
#include <string>
#include <vector>

class closed_places {
  public:
    closed_places(const std::vector<std::string>& folders, const std::string& list);
    bool empty() const { return folders_.empty(); }  // for this list
    bool hold(const std::string& place) const;

  private:
    std::vector<std::filesystem::path> folders_;
};
