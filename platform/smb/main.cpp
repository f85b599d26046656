// vesmira-smb: the other end of an SmbConnection. It alone uses Samba's library, and ends when its socket closes.
#include <fcntl.h>
#include <libsmbclient.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "platform/smb/smb_messages.h"

using namespace SmbMessages;

namespace {

constexpr int patience = 45'000;                                         // milliseconds without an answer
constexpr char hashOfNoPassword[] = "31d6cfe0d16ae931b73c59d7e0c089c0";  // MD4 of no bytes

struct {
    std::string workgroup = "WORKGROUP", user, password;
    bool isNobody = false;  // rather than whom the library takes when it is told no user
} login;

char* memory = nullptr;
int handle = -1;  // of the file or folder
bool listsShares = false;

Reply failure() {
    return errno > 0 ? -errno : -EIO;
}

// An empty text leaves the library's default.
void fill(char* destination, int size, const std::string& text) {
    if (size > 0 && !text.empty()) destination[text.copy(destination, size_t(size) - 1)] = 0;
}

void giveLogin(const char*, const char*, char* workgroup, int workgroupSize, char* user, int userSize, char* password,
               int passwordSize) {
    fill(workgroup, workgroupSize, login.workgroup);
    fill(user, userSize, login.user);
    if (login.isNobody) *user = 0;
    fill(password, passwordSize, login.password);
}

Reply logIn(const std::string& text, bool mayBeNobody) {
    login.user = text.c_str();
    login.password = text.substr(std::min(text.size(), login.user.size() + 1));
    if (const size_t end = login.user.find_first_of(";\\"); end != std::string::npos) {
        login.workgroup = login.user.substr(0, end);
        login.user.erase(0, end + 1);
    }
    SMBCCTX* context = smbc_new_context();
    if (!context) return -ELIBBAD;
    smbc_setDebug(context, 0);
    smbc_setTimeout(context, patience);
    smbc_setFunctionAuthData(context, giveLogin);
    smbc_setOptionNoAutoAnonymousLogin(context, !mayBeNobody);
    if (!login.user.empty() && login.password.empty()) {  // the library would take that for a missing one, and give up
        login.password = hashOfNoPassword;
        smbc_setOptionUseNTHash(context, true);
    }
    if (login.user.empty() && getenv("KRB5CCNAME")) {
        smbc_setOptionUseKerberos(context, true);
        smbc_setOptionFallbackAfterKerberos(context, true);
    }
    if (!smbc_init_context(context)) return -ELIBBAD;
    smbc_set_context(context);
    return 0;
}

// The library says the same of names that nobody has, and of servers that let no guest in, such as those that speak
// only encrypted: a guest has no key. Asked as nobody, it tells them apart.
Reply guestsFailure(const std::string& address) {
    login.isNobody = true;
    const Reply reason = smbc_opendir(address.c_str()) < 0 ? failure() : -EINVAL;
    login.isNobody = false;
    return reason;
}

// Servers that know only the first version of SMB hang up on the later ones. They get to see no password.
Reply openingFailure(const std::string& address) {
    const auto hasHungUp = [] { return errno == ECONNABORTED || errno == ENETRESET; };
    if (errno == EINVAL && login.user.empty()) return guestsFailure(address);
    const Reply reason = failure();
    if (!hasHungUp()) return reason;
    const auto own = std::exchange(login, {});
    smbc_setOptionProtocols(smbc_set_context(nullptr), "NT1", "NT1");
    const bool isOld =
        smbc_opendir(address.c_str()) >= 0 || !(hasHungUp() || errno == ECONNREFUSED || errno == ETIMEDOUT);
    smbc_setOptionProtocols(smbc_set_context(nullptr), "SMB2_02", "SMB3");
    login = own;
    return isOld ? -EPROTONOSUPPORT : reason;
}

Reply openFolder(const std::string& address, bool isServer) {
    listsShares = isServer;
    handle = smbc_opendir(address.c_str());
    return handle < 0 ? openingFailure(address) : 0;
}

// Null at the end.
const char* nextEntry(Entry& entry) {
    if (listsShares) {
        entry = {.isFolder = true};
        const smbc_dirent* share = smbc_readdir(unsigned(handle));
        while (share && share->smbc_type != SMBC_FILE_SHARE) share = smbc_readdir(unsigned(handle));
        return share ? share->name : nullptr;
    }
    struct stat status = {};
    const libsmb_file_info* file = smbc_readdirplus2(unsigned(handle), &status);
    entry = {status.st_size, status.st_mtime, S_ISDIR(status.st_mode)};
    return file ? file->name : nullptr;
}

Reply readFolder() {
    int64_t used = 0;
    Entry entry;
    while (used + int64_t(sizeof entry) + longestText <= halfSize) {
        const char* name = nextEntry(entry);
        if (!name) break;
        entry.nameLength = int64_t(strnlen(name, longestText));
        memcpy(memory + used, &entry, sizeof entry);
        memcpy(memory + used + sizeof entry, name, size_t(entry.nameLength));
        used += int64_t(sizeof entry) + entry.nameLength;
    }
    return used;
}

Reply openFile(const std::string& address) {
    handle = smbc_open(address.c_str(), O_RDONLY, 0);
    if (handle < 0) return openingFailure(address);
    struct stat status = {};
    return smbc_fstat(handle, &status) != 0 ? failure() : status.st_size;
}

// Asked for what lies behind the end, the library loses the connection to some servers. But the file may have grown.
Reply readFile(const Request& request) {
    static int measured = -1;
    static int64_t size = 0;
    if (measured != handle || request.position + request.count > size) {
        struct stat status = {};
        measured = handle;
        size = smbc_fstat(handle, &status) == 0 ? status.st_size : INT64_MAX;  // then the read tells why
    }
    const int64_t there = std::min(request.count, size - request.position);
    if (there <= 0) return 0;
    if (smbc_lseek(handle, request.position, SEEK_SET) != request.position) return failure();
    const ssize_t count = smbc_read(handle, memory + request.half * halfSize, size_t(there));
    return count < 0 ? failure() : count;
}

Reply serve(const Request& request, const std::string& text) {
    errno = 0;
    switch (request.operation) {
        case Operation::logIn:
            return logIn(text, request.count);
        case Operation::openFolder:
            return openFolder(text, request.count);
        case Operation::readFolder:
            return readFolder();
        case Operation::openFile:
            return openFile(text);
        case Operation::readFile:
            return readFile(request);
    }
    return -ENOSYS;
}

}  // namespace

int main() {
    std::signal(SIGPIPE, SIG_IGN);
    memory = static_cast<char*>(mmap(nullptr, memorySize, PROT_READ | PROT_WRITE, MAP_SHARED, memoryDescriptor, 0));
    if (memory == MAP_FAILED) {
        fputs("Vesmira starts this program by itself.\n", stderr);
        return 1;
    }
    static struct {
        Request request;
        char text[longestText];
    } packet;
    for (ssize_t size; (size = recv(socketDescriptor, &packet, sizeof packet, 0)) >= ssize_t(sizeof(Request));) {
        const Reply reply = serve(packet.request, {packet.text, size_t(size) - sizeof(Request)});
        send(socketDescriptor, &reply, sizeof reply, 0);
    }
    _exit(0);  // taking leave of a silent server would take its time
}
