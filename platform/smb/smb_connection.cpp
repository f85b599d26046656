#include "platform/smb/smb_connection.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <utility>

using namespace SmbMessages;
using namespace std::chrono_literals;

namespace {

constexpr int glance = 20;  // milliseconds between two looks at whether to give up

// Beside this program where it was built, else where it was installed with it.
std::string helperProgram() {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    for (const auto& path : {folder / "vesmira-smb", folder / VESMIRA_LIBEXEC_FROM_BIN / "vesmira-smb"}) {
        if (access(path.c_str(), X_OK) == 0) return path;
    }
    return {};
}

// Out of the way of the numbers that the process gets its descriptors under.
int movedUp(int descriptor) {
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, memoryDescriptor + 1);
    close(descriptor);
    return moved;
}

constexpr int64_t smallestPiece = 64 << 10;
constexpr int64_t largestReadPiece = 1 << 20;  // whoever wants another place waits for the piece that is on its way

// The library asks for each piece when the one before is there, so the way to the server counts every time. Pieces that
// take a while keep the link busy; these are still far from the library's time limit.
int64_t nextPieceSize(int64_t size, std::chrono::duration<double> took, int64_t largest) {
    constexpr double wanted = 1.5;
    const double next = double(size) * wanted / std::max(took.count(), 1e-3);
    return int64_t(std::clamp(next, double(smallestPiece), double(largest)));
}

}  // namespace

SmbConnection::SmbConnection(const Login& login, std::function<bool()> givesUp) : givesUp_(std::move(givesUp)) {
    broken_ = spawn();
    broken_ =
        int(call({.operation = Operation::logIn, .count = login.mayBeNobody}, login.user + '\0' + login.password));
    if (broken_ == -EPIPE) broken_ = -ELIBBAD;
}

SmbConnection::~SmbConnection() {
    if (process_ > 0) {
        kill(process_, SIGKILL);
        while (waitpid(process_, nullptr, 0) < 0 && errno == EINTR) continue;
    }
    if (socket_ >= 0) close(socket_);
    if (memory_) munmap(const_cast<char*>(memory_), memorySize);
}

int SmbConnection::spawn() {
    std::string program = helperProgram();
    if (program.empty()) return -ELIBACC;
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return -ELIBBAD;
    socket_ = ends[0];
    const int farEnd = movedUp(ends[1]), shared = movedUp(memfd_create("smb", MFD_CLOEXEC));
    void* mapped =
        ftruncate(shared, memorySize) ? MAP_FAILED : mmap(nullptr, memorySize, PROT_READ, MAP_SHARED, shared, 0);
    if (mapped != MAP_FAILED) {
        memory_ = static_cast<const char*>(mapped);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, farEnd, socketDescriptor);
        posix_spawn_file_actions_adddup2(&actions, shared, memoryDescriptor);
        posix_spawn_file_actions_addclosefrom_np(&actions, memoryDescriptor + 1);
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);  // the library's chatter
        char* const arguments[] = {program.data(), nullptr};
        if (posix_spawn(&process_, program.c_str(), &actions, nullptr, arguments, environ) != 0) process_ = -1;
        posix_spawn_file_actions_destroy(&actions);
    }
    close(farEnd);
    close(shared);
    return process_ > 0 ? 0 : -ELIBBAD;
}

void SmbConnection::send(const Request& request, const std::string& text) {
    const std::string packet = std::string(reinterpret_cast<const char*>(&request), sizeof request) + text;
    if (::send(socket_, packet.data(), packet.size(), MSG_NOSIGNAL) < 0) broken_ = -EPIPE;
    owedReplies_++;
}

Reply SmbConnection::receive() {
    pollfd wanted = {socket_, POLLIN, 0};
    while (!broken_) {
        if (givesUp_()) return -ECANCELED;
        if (poll(&wanted, 1, glance) <= 0) continue;
        Reply reply = 0;
        owedReplies_--;
        if (recv(socket_, &reply, sizeof reply, 0) == sizeof reply) return reply;
        broken_ = -EPIPE;
    }
    return broken_;
}

Reply SmbConnection::call(const Request& request, const std::string& text) {
    if (text.size() > longestText) return -ENAMETOOLONG;
    while (owedReplies_ > 0 && !broken_) {  // to calls that were given up
        if (receive() == -ECANCELED) return -ECANCELED;
    }
    if (!broken_) send(request, text);
    return receive();
}

int SmbConnection::list(const std::string& address, const std::function<void(const std::vector<Entry>&)>& take) {
    const bool isServer = address.find('/', strlen("smb://")) >= address.size() - 1;
    Reply size = call({.operation = Operation::openFolder, .count = isServer}, address);
    while (size >= 0 && (size = call({Operation::readFolder})) > 0) {
        std::vector<Entry> entries;
        for (const char* at = memory_; at < memory_ + size;) {
            SmbMessages::Entry entry;
            memcpy(&entry, at, sizeof entry);
            at += sizeof entry;
            entries.push_back({{at, size_t(entry.nameLength)}, entry.size, entry.date, entry.isFolder != 0});
            at += entry.nameLength;
        }
        take(entries);
    }
    return int(size);
}

int64_t SmbConnection::open(const std::string& address) {
    piece_ = {};
    return call({Operation::openFile}, address);
}

int64_t SmbConnection::read(int64_t position, void* bytes, int64_t count) {
    if (position < piece_.begin || position >= piece_.end) {
        const int64_t size = std::max(position == piece_.end ? piece_.nextSize : 0, smallestPiece);
        piece_ = {position, position, size};  // the memory will hold something else, even if this is given up
        const auto askedAt = std::chrono::steady_clock::now();
        const Reply got = call({Operation::readFile, position, size});
        if (got <= 0) return got;
        piece_.end += got;
        piece_.nextSize = nextPieceSize(size, std::chrono::steady_clock::now() - askedAt, largestReadPiece);
    }
    const int64_t held = std::min(count, piece_.end - position);
    memcpy(bytes, memory_ + (position - piece_.begin), size_t(held));
    return held;
}

int SmbConnection::copy(int64_t position, int64_t end, const std::function<bool(const char*, int64_t)>& take) {
    if (position >= end) return 0;
    piece_ = {};
    int64_t pieceSize = 256 << 10;
    auto askedAt = std::chrono::steady_clock::now();
    Reply got = call({Operation::readFile, position, std::min(pieceSize, end - position)});
    for (int half = 0; got > 0; half = 1 - half) {
        position += got;
        const auto now = std::chrono::steady_clock::now();
        pieceSize = nextPieceSize(pieceSize, now - std::exchange(askedAt, now), halfSize);
        if (position < end) send({Operation::readFile, position, std::min(pieceSize, end - position), 1 - half});
        if (!take(memory_ + half * halfSize, got) || position >= end) return 0;
        got = receive();
    }
    return int(got);
}

Failure smbFailure(int64_t result, const std::string& address, bool hasUser) {
    const auto depth = std::ranges::count(address, '/');
    const bool isServer = depth == 2, isShare = depth == 3;
    switch (-result) {
        case ECANCELED:
            return FailureCode::stopped;
        case EPERM:
        case EACCES:
            if (!hasUser) return FailureCode::loginNeeded;
            return isServer ? FailureCode::wrongLogin : FailureCode::noAccess;
        case ENOENT:
            return isShare ? FailureCode::noShare : FailureCode::notOnServer;
        case ENODEV:
        case ENXIO:
            return FailureCode::noShare;
        case ETIMEDOUT:
            return FailureCode::serverSilent;
        case ENETUNREACH:
            return FailureCode::noNetwork;
        case ECONNREFUSED:  // the library says this, or the next, of names that nobody has too
        case EINVAL:
        case EHOSTUNREACH:
            return FailureCode::serverUnreachable;
        case EPROTONOSUPPORT:
            return FailureCode::smbTooOld;
        case ELIBACC:
            return FailureCode::smbMissing;
        case ELIBBAD:
            return FailureCode::smbBroken;
        default:
            return FailureCode::serverLost;
    }
}
