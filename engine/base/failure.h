// Why something can't be opened, read or played: a code that programs tell apart, and words for people.
#pragma once
#include <string>

// Each has its sentence in failure.cpp, and that its translations in resources/translations/*/engine.json.
enum class failure_code {
    none,
    stopped,

    // Files
    no_file,
    file_forbidden,
    is_folder,
    empty_file,
    cannot_open,
    system_error,
    reading_failed,
    writing_failed,

    // Addresses and servers
    unknown_protocol,
    unplayable_address,
    no_network,
    no_server,
    server_unreachable,
    server_silent,
    server_untrusted,
    connection_refused,
    connection_closed,
    connection_lost,
    server_lost,
    connection_failed,
    login_needed,
    wrong_login,
    request_refused,
    server_forbids,
    not_on_server,
    no_share,
    server_fault,
    server_busy,
    senseless_answer,
    web_page,
    smb_missing,
    smb_broken,
    smb_too_old,
    ftp_encrypted,

    // Contents
    unknown_format,
    nothing_inside,
    not_streamable,
    no_decoder,
    empty_playlist,
    long_playlist,
    endless_playlist,
};

struct failure_t {
    failure_t() = default;
    failure_t(failure_code code, std::string argument = {}) : code(code), argument(std::move(argument)) {}

    bool empty() const { return code == failure_code::none; }
    void clear() { *this = {}; }

    const char* sentence() const;  // in English, with "%1" where the argument belongs
    std::string text() const;      // the same with the argument in its place

    failure_code code = failure_code::none;
    std::string argument;  // a server's name, a protocol, the system's own words; most codes have none
};
