// Data for stream tests.
#pragma once
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

inline std::vector<uint8_t> random_bytes(size_t size) {
    std::mt19937 random(7);
    std::vector<uint8_t> bytes(size);
    for (auto& byte : bytes) byte = uint8_t(random());
    return bytes;
}

// A file in a folder of its own; both go with the object.
class temporary_file {
  public:
    explicit temporary_file(const std::vector<uint8_t>& data, const std::string& name = "data.bin") {
        std::string pattern = std::filesystem::temp_directory_path() / "streamXXXXXX";
        folder_ = mkdtemp(pattern.data());
        std::ofstream(path_ = folder_ + "/" + name, std::ios::binary)
            .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
    }
    ~temporary_file() { std::filesystem::remove_all(folder_); }
    temporary_file(const temporary_file&) = delete;
    const std::string& path() const { return path_; }
    const std::string& folder() const { return folder_; }

  private:
    std::string folder_, path_;
};
