// Files on SMB shares. The library's calls can't be interrupted; being on the cache's thread, they needn't be.
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "engine/stream/address.h"
#include "engine/stream/backends.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/smb_library.h"

extern "C" {
#include <libavutil/error.h>
}

namespace {

constexpr int patience = 10000;  // milliseconds without an answer

struct smb_priv {
    address_t address;
    SMBCCTX* context = nullptr;
    SMBCFILE* file = nullptr;

    ~smb_priv() {
        const std::lock_guard lock(smb_library_mutex());
        if (file) smb(smbc_getFunctionClose)(context)(context, file);
        if (context) smb(smbc_free_context)(context, 1);
    }
};

void copy_text(const std::string& text, char* destination, int size) {
    if (size > 0) destination[text.copy(destination, size_t(size) - 1)] = 0;
}

// The context belongs to this one file, so its login goes to no other server.
void give_login(SMBCCTX* context, const char*, const char*, char* workgroup, int workgroup_size, char* user,
                int user_size, char* password, int password_size) {
    const auto& address = static_cast<smb_priv*>(smb(smbc_getOptionUserData)(context))->address;
    const size_t domain = address.user.find_first_of(";\\");
    if (domain != std::string::npos) copy_text(address.user.substr(0, domain), workgroup, workgroup_size);
    copy_text(domain == std::string::npos ? address.user : address.user.substr(domain + 1), user, user_size);
    copy_text(address.password, password, password_size);
}

failure_t smb_failure(int error, const address_t& address) {
    if (error == ENODEV || error == ENXIO) return failure_code::no_share;
    if (error == EPERM) error = EACCES;
    if (error == EINVAL) error = EIO;  // its answer to names that nobody has
    return network_failure(AVERROR(error), address);
}

int smb_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    auto& priv = stream.priv.get<smb_priv>();
    const std::lock_guard lock(smb_library_mutex());
    const ssize_t count = smb(smbc_getFunctionRead)(priv.context)(priv.context, priv.file, buffer, size_t(size));
    if (count < 0) stream.error = smb_failure(errno, priv.address);
    return int(count);
}

bool smb_seek(stream_t& stream, int64_t position) {
    auto& priv = stream.priv.get<smb_priv>();
    const std::lock_guard lock(smb_library_mutex());
    return smb(smbc_getFunctionLseek)(priv.context)(priv.context, priv.file, position, SEEK_SET) == position;
}

std::string server_part(const address_t& address) {
    return "smb://" + address.host + (address.port < 0 ? "" : ":" + std::to_string(address.port));
}

std::string encoded_path(const std::string& path) {
    std::string result;
    for (const char c : path) result += c == '/' ? "/" : percent_encoded(std::string(1, c));
    return result;
}

bool smb_open(stream_t& stream, int&) {
    auto& priv = stream.priv.make<smb_priv>();
    priv.address = address_t::parse(stream.url);
    priv.address.complete_credentials();
    const std::lock_guard lock(smb_library_mutex());
    if (!smb_library_function("smbc_new_context")) {
        stream.error = failure_code::smb_missing;
        return false;
    }
    priv.context = smb(smbc_new_context)();
    if (!priv.context) return false;
    smb(smbc_setDebug)(priv.context, 0);
    smb(smbc_setTimeout)(priv.context, patience);
    smb(smbc_setOptionUserData)(priv.context, &priv);
    smb(smbc_setFunctionAuthDataWithContext)(priv.context, give_login);
    if (!smb(smbc_init_context)(priv.context)) {
        stream.error = failure_code::smb_broken;
        return false;
    }
    // Browsers hand over names as they are, links have them encoded.
    const std::string& path = priv.address.path;
    const auto open_file = smb(smbc_getFunctionOpen)(priv.context);
    const std::string server = server_part(priv.address);
    priv.file = open_file(priv.context, (server + encoded_path(path)).c_str(), O_RDONLY, 0);
    if (!priv.file && errno == ENOENT && path.find('%') != path.npos) {
        priv.file = open_file(priv.context, (server + encoded_path(percent_decoded(path))).c_str(), O_RDONLY, 0);
    }
    struct stat info = {};
    if (!priv.file || smb(smbc_getFunctionFstat)(priv.context)(priv.context, priv.file, &info) != 0) {
        stream.error = smb_failure(errno, priv.address);
        return false;
    }
    stream.end_pos = info.st_size;
    stream.flags = MP_STREAM_SEEK;
    stream.keeps_head = true;
    stream.fill_buffer = smb_fill_buffer;
    stream.seek = smb_seek;
    return true;
}

const char* const protocols[] = {"smb", nullptr};

}  // namespace

const stream_info_t stream_info_smb = {
    .info = "SMB", .name = "smb", .protocols = protocols, .remote = true, .open = smb_open};
