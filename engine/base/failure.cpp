/*
 * Turns a failure code and its argument into an English sentence. sentence() picks a fixed text
 * for the code, in which "%1" marks the argument's place, and text() calls it and puts the
 * argument there. Both only read the object, and neither checks that an argument was given where
 * the sentence has a place for one. An object without a failure gives an empty text.
 */
#include "engine/base/failure.h"

// The pointer leads to a string literal, so nobody frees it and it outlives the failure. The mark
// stays in, which keeps the sentence the same whatever the argument is.
const char* failure_t::sentence() const {
    // A default branch would silence that warning, so the fallback stands behind the switch
    // instead.
    switch (code) {  // a code without a sentence is a warning here
        // clang-format off
        case failure_code::none: break;
        case failure_code::stopped: return "Stopped.";
        case failure_code::no_file: return "There is no such file.";
        case failure_code::file_forbidden: return "This file may not be read.";
        case failure_code::is_folder: return "This is a folder.";
        case failure_code::empty_file: return "This file is empty.";
        case failure_code::cannot_open: return "It can't be opened.";
        // The argument is the whole sentence but for the full stop: "Access denied" becomes
        // "Access denied.", so it has to come without one of its own.
        case failure_code::system_error: return "%1.";
        case failure_code::reading_failed: return "Reading failed: %1.";
        case failure_code::writing_failed: return "Writing failed: %1.";
        case failure_code::unknown_protocol: return "Addresses that start with \"%1\" can't be played.";
        case failure_code::unplayable_address: return "Addresses of this kind can't be played.";
        case failure_code::no_network: return "The network can't be reached.";
        case failure_code::no_server: return "There is no server called \"%1\".";
        case failure_code::server_unreachable: return "The server can't be reached.";
        case failure_code::server_silent: return "The server doesn't answer.";
        case failure_code::server_untrusted: return "The server can't prove that it is \"%1\".";
        case failure_code::connection_refused: return "The server refused the connection.";
        case failure_code::connection_closed: return "The server closed the connection.";
        case failure_code::connection_lost: return "The connection was lost.";
        case failure_code::server_lost: return "The connection to the server was lost.";
        case failure_code::connection_failed: return "The connection failed: %1.";
        case failure_code::login_needed: return "The server asks for a user name and a password.";
        case failure_code::wrong_login: return "The user name or the password is wrong.";
        case failure_code::request_refused: return "The server refused the request.";
        case failure_code::server_forbids: return "The server doesn't allow this file to be read.";
        case failure_code::not_on_server: return "There is no such file on the server.";
        case failure_code::no_share: return "There is no such shared folder on the server.";
        case failure_code::server_fault: return "The server has a problem of its own.";
        case failure_code::server_busy: return "The server is busy.";
        case failure_code::senseless_answer: return "The server's answer makes no sense.";
        case failure_code::web_page: return "The server sent a web page instead of the file.";
        case failure_code::smb_missing: return "The SMB library isn't installed.";
        case failure_code::smb_broken: return "The SMB library doesn't start.";
        case failure_code::smb_too_old: return "This server knows only SMB 1, which is no longer safe. Switch on SMB 2 in its settings.";
        case failure_code::ftp_encrypted: return "This server takes only encrypted connections, which Vesmira can't make by FTP. Allow plain FTP in its settings, or use SMB.";
        case failure_code::unknown_format: return "The format isn't known, or the file is damaged.";
        case failure_code::nothing_inside: return "Nothing in this file can be played. It may be damaged or incomplete.";
        case failure_code::not_streamable: return "It has to be saved first: it can't be played while it arrives.";
        case failure_code::no_decoder: return "Neither the picture nor the sound of this file can be decoded.";
        case failure_code::empty_playlist: return "This playlist has no entries.";
        case failure_code::long_playlist: return "This playlist is too long.";
        case failure_code::endless_playlist: return "This playlist only leads to other playlists.";
            // clang-format on
    }
    // Reached by none, and by a number that is no code at all. It is an empty text and not null,
    // since text() builds a std::string from it.
    return "";
}

std::string failure_t::text() const {
    std::string words = sentence();
    // A sentence without the mark stays as it is, even if there is an argument. Only the first
    // mark is replaced, and the argument isn't searched again, so a "%1" inside it is kept.
    // no_server with "attic" gives: There is no server called "attic".
    if (const size_t place = words.find("%1"); place != words.npos) words.replace(place, 2, argument);
    return words;
}
