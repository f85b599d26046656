// Tests run side by side, and so do the builds of several people: each process keeps its files in a folder of its own.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace {

class own_folder {
  public:
    own_folder() {
        path_ = std::filesystem::temp_directory_path() / "testXXXXXX";
        if (mkdtemp(path_.data())) setenv("TEST_TMPDIR", path_.c_str(), 1);  // where testing::TempDir() is
    }
    ~own_folder() {
        std::error_code ignored;
        if (getpid() == owner_) std::filesystem::remove_all(path_, ignored);
    }

  private:
    std::string path_;
    const pid_t owner_ = getpid();
} folder;

}  // namespace
