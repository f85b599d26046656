// Files on SMB shares, each through a connection of its own.
#include <cerrno>
#include <optional>

#include "engine/base/cancel_token.h"
#include "engine/stream/address.h"
#include "engine/stream/backends.h"
#include "engine/stream/ffmpeg_io.h"
#include "platform/smb/smb_connection.h"

namespace {

struct smb_priv {
    address_t address;
    std::string file;                         // as the connection wants it
    std::optional<SmbConnection> connection;  // made anew after a failure
    int64_t position = 0;
};

Failure failure_of(int64_t result, const smb_priv& priv) {
    // The library's answer to names that can't be, of servers and of files.
    if (result == -EINVAL && host_exists(priv.address.host)) return FailureCode::notOnServer;
    return smbFailure(result, priv.file, priv.address.has_user);
}

void connect(stream_t& stream, smb_priv& priv) {
    priv.connection.emplace(SmbConnection::Login{priv.address.user, priv.address.password, true},
                            [&stream] { return stream.interrupted || stream.cancel->cancelled(); });
}

int smb_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    auto& priv = stream.priv.get<smb_priv>();
    int64_t result = 0;
    if (!priv.connection) {
        connect(stream, priv);
        result = priv.connection->open(priv.file);
    }
    const bool is_open = result >= 0;
    if (is_open) result = priv.connection->read(priv.position, buffer, size);
    if (result >= 0) {
        priv.position += result;
        return int(result);
    }
    if (!is_open || result != -ECANCELED) priv.connection.reset();
    stream.error = failure_of(result, priv);
    return -1;
}

bool smb_seek(stream_t& stream, int64_t position) {
    stream.priv.get<smb_priv>().position = position;
    return true;
}

std::string server_part(const address_t& address) {
    return "smb://" + address.host + (address.port < 0 ? "" : ":" + std::to_string(address.port));
}

std::string encoded_path(const std::string& path) {
    std::string result;
    for (const char c : path) result += c == '/' ? "/" : percent_encoded(std::string(1, c));
    return result;
}

// Links and our browser have names encoded, playlists and people write them as they are. The likelier one comes first.
std::vector<std::string> readings_of(const std::string& path) {
    const std::string literal = encoded_path(path), decoded = encoded_path(percent_decoded(path));
    if (literal == decoded) return {literal};
    return decoded == path ? std::vector{decoded, literal} : std::vector{literal, decoded};
}

bool smb_open(stream_t& stream, int&) {
    auto& priv = stream.priv.make<smb_priv>();
    priv.address = address_t::parse(stream.url);
    priv.address.complete_credentials();
    connect(stream, priv);
    int64_t size = 0;
    for (const std::string& path : readings_of(priv.address.path)) {
        priv.file = server_part(priv.address) + path;
        size = priv.connection->open(priv.file);
        if (size != -ENOENT) break;
    }
    if (size < 0) {
        stream.error = failure_of(size, priv);
        return false;
    }
    stream.end_pos = size;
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
