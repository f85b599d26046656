#include "app/convert/converter.h"

#include <fcntl.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <mutex>

#include "app/convert/remuxer.h"
#include "app/convert/unfinished_conversion.h"
#include "platform/foundation/disk_names.h"

extern "C" {
#include <libavutil/log.h>
#include <libavutil/parseutils.h>
}

namespace {

// In the folder of the film. Always the same name, so that what a crash has left can be found.
constexpr char unfinishedName[] = "/.converting.part";

std::optional<RemuxOrder> parse(const std::vector<std::string>& arguments) {
    RemuxOrder order;
    size_t next = 1;
    while (next + 1 < arguments.size()) {
        const std::string& option = arguments[next++];
        if (option == "-an") {
            order.sound = false;
            continue;
        }
        const std::string& value = arguments[next++];
        int64_t time = 0;
        const bool isTime = av_parse_time(&time, value.c_str(), 1) >= 0;
        if (option == "-i")
            order.source = value;
        else if (option == "-ss" && isTime)
            order.start = time;
        else if (option == "-t" && isTime)
            order.length = time;
        else if (!option.ends_with("codec") || value != "copy")
            return {};
    }
    if (const bool hasOutput = next + 1 == arguments.size(); !hasOutput || order.source.empty()) {
        av_log(
            nullptr, AV_LOG_FATAL,
            hasOutput ? "At least one input file must be specified\n" : "At least one output file must be specified\n");
        return {};
    }
    order.destination = arguments[next];
    return order;
}

// The right to run.
class Turn {
  public:
    explicit Turn(const ConvertRun& run) {
        std::unique_lock lock(mutex);
        over.wait(lock, [] { return !active || !active->isCancelled; });
        isOurs_ = !active && !run.isCancelled;
        if (isOurs_) active = &run;
    }
    ~Turn() {
        if (!isOurs_) return;
        const std::lock_guard lock(mutex);
        active = nullptr;
        over.notify_all();
    }
    bool isOurs() const { return isOurs_; }

    // Nobody begins meanwhile.
    static void whileNobodyRuns(const std::function<void()>& work) {
        const std::lock_guard lock(mutex);
        if (!active) work();
    }

  private:
    static inline std::mutex mutex;
    static inline std::condition_variable over;
    static inline const ConvertRun* active = nullptr;
    bool isOurs_ = false;
};

// By its handle it is found whatever it is called, now and when the film has come.
class Folder {
  public:
    explicit Folder(const std::string& path) : handle_(open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}
    ~Folder() {
        if (handle_ >= 0) close(handle_);
    }
    Folder(const Folder&) = delete;
    std::string path() const { return "/proc/self/fd/" + std::to_string(handle_); }

  private:
    const int handle_;
};

bool exists(const std::string& path) {
    std::error_code failed;
    return std::filesystem::exists(std::filesystem::symlink_status(path, failed));
}

ConversionOutcome convert(const std::vector<std::string>& arguments, ConvertRun& run) {
    const Turn turn(run);
    if (!turn.isOurs()) return ConversionOutcome::busy;
    const std::optional<RemuxOrder> order = parse(arguments);
    if (!order) return ConversionOutcome::notWritten;
    const std::filesystem::path path = DiskNames::pathOnDisk(QString::fromStdString(order->destination)).toStdString();
    const Folder folder(path.parent_path());
    const std::string destination = folder.path() + '/' + path.filename().string();
    if (exists(destination)) return ConversionOutcome::notWritten;

    const std::string unfinished = folder.path() + unfinishedName;
    std::remove(unfinished.c_str());
    ConversionOutcome outcome = remux(*order, unfinished, run);
    if (outcome == ConversionOutcome::none && !run.isCancelled) {
        if (!exists(destination) && std::rename(unfinished.c_str(), destination.c_str()) == 0) return outcome;
        outcome = ConversionOutcome::notWritten;
    }
    std::remove(unfinished.c_str());
    return outcome;
}

}  // namespace

int runConverter(const std::vector<std::string>& arguments, ConvertRun& run) {
    const ConversionOutcome outcome = convert(arguments, run);
    run.outcome = run.isCancelled ? ConversionOutcome::none : outcome;
    return run.outcome != ConversionOutcome::none;
}

void removeUnfinishedConversion(const QString& folder) {
    Turn::whileNobodyRuns([&] { std::remove((DiskNames::pathOnDisk(folder) + unfinishedName).constData()); });
}
