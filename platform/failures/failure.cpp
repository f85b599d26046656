/*
 * Turns a failure's code into words and into decisions. whyItDoesntFit() makes a code of an errno
 * value, sentence() has the fixed words for a code, and text() puts the failure's argument into
 * them. mayPass() and isOfDisk() go by the code and leave the argument aside, so callers can
 * decide what to do next without reading any text.
 */
#include "platform/failures/failure.h"

#include <cerrno>

// Takes an errno value. The answer none doesn't mean success, only that the error isn't about size
// or room: the caller has to find another code for it.
FailureCode whyItDoesntFit(int error) {
    // Kept apart from a full disk, as making room wouldn't help: the file itself is too large.
    if (error == EFBIG) return FailureCode::fileTooLarge;
    // A quota that is used up counts as a full disk, even if the disk has room for others.
    return error == ENOSPC || error == EDQUOT ? FailureCode::diskFull : FailureCode::none;
}

// Gives the words as they stand, with "%1" still in them where the argument belongs; text() fills
// it in. They are literals, so the pointer outlives the failure. A default in this switch would
// keep the compiler from noticing a code that was left out.
const char* Failure::sentence() const {
    switch (code) {  // a code without a sentence is a warning here
        // clang-format off
        case FailureCode::none: break;
        case FailureCode::stopped: return "Stopped.";
        case FailureCode::noFile: return "There is no such file.";
        case FailureCode::fileForbidden: return "This file may not be read.";
        case FailureCode::isFolder: return "This is a folder.";
        case FailureCode::emptyFile: return "This file is empty.";
        case FailureCode::cannotOpen: return "It can't be opened.";
        // The argument is the whole sentence here: with an empty one, only the full stop is left.
        case FailureCode::systemError: return "%1.";
        case FailureCode::readingFailed: return "Reading failed: %1.";
        case FailureCode::writingFailed: return "Writing failed: %1.";
        case FailureCode::folderForbidden: return "Nothing can be written to this folder.";
        case FailureCode::diskFull: return "There is no room left on this disk.";
        case FailureCode::fileTooLarge: return "This disk takes no files of 4 GB or more.";
        case FailureCode::fileDeleted: return "The file was deleted meanwhile.";
        case FailureCode::diskAway: return "The disk with this file isn't connected.";
        // What the argument has to be depends on the code: a protocol here, a server's name for
        // noServer and serverUntrusted, a reason for readingFailed, writingFailed and
        // connectionFailed.
        case FailureCode::unknownProtocol: return "Addresses that start with \"%1\" can't be played.";
        case FailureCode::unplayableAddress: return "Addresses of this kind can't be played.";
        case FailureCode::badAddress: return "This address can't be used.";
        case FailureCode::noNetwork: return "The network can't be reached.";
        case FailureCode::noServer: return "There is no server called \"%1\".";
        case FailureCode::serverUnreachable: return "The server can't be reached.";
        case FailureCode::serverSilent: return "The server doesn't answer.";
        case FailureCode::serverUntrusted: return "The server can't prove that it is \"%1\".";
        case FailureCode::connectionRefused: return "The server refused the connection.";
        case FailureCode::connectionClosed: return "The server closed the connection.";
        case FailureCode::connectionLost: return "The connection was lost.";
        case FailureCode::serverLost: return "The connection to the server was lost.";
        case FailureCode::connectionFailed: return "The connection failed: %1.";
        case FailureCode::loginNeeded: return "The server asks for a user name and a password.";
        case FailureCode::wrongLogin: return "The user name or the password is wrong.";
        case FailureCode::noAccess: return "The user name or the password is wrong, or this user isn't allowed here.";
        case FailureCode::accountUnlinked: return "This account is no longer linked. Tap + under Sources, and sign in to it again.";
        case FailureCode::requestRefused: return "The server refused the request.";
        case FailureCode::serverForbids: return "The server doesn't allow this file to be read.";
        case FailureCode::notOnServer: return "There is no such file on the server.";
        case FailureCode::noShare: return "There is no such shared folder on the server.";
        case FailureCode::serverFault: return "The server has a problem of its own.";
        case FailureCode::serverBusy: return "The server is busy.";
        case FailureCode::senselessAnswer: return "The server's answer makes no sense.";
        case FailureCode::webPage: return "The server sent a web page instead of the file.";
        case FailureCode::fileChanged: return "The file on the server has changed. Delete this download and start it again.";
        case FailureCode::cannotResume: return "The server can't continue a download. Delete this one and start it again.";
        case FailureCode::noDataConnection: return "The server can't send data this way. Try switching \"Active Mode\" in the settings.";
        case FailureCode::smbMissing: return "The SMB library isn't installed.";
        case FailureCode::smbBroken: return "The SMB library doesn't start.";
        case FailureCode::curlMissing: return "This needs the library libcurl, which isn't installed.";
        case FailureCode::unknownDownload: return "This kind of download isn't known.";
        case FailureCode::smbTooOld: return "This server knows only SMB 1, which is no longer safe. Switch on SMB 2 in its settings.";
        case FailureCode::ftpEncrypted: return "This server takes only encrypted connections, which Vesmira can't make by FTP. Allow plain FTP in its settings, or use SMB.";
        case FailureCode::unknownFormat: return "The format isn't known, or the file is damaged.";
        case FailureCode::nothingInside: return "Nothing in this file can be played. It may be damaged or incomplete.";
        case FailureCode::notStreamable: return "It has to be saved first: it can't be played while it arrives.";
        case FailureCode::restMissing: return "It can be played once all of it is there.";
        case FailureCode::noDecoder: return "Neither the picture nor the sound of this file can be decoded.";
        case FailureCode::emptyPlaylist: return "This playlist has no entries.";
        case FailureCode::longPlaylist: return "This playlist is too long.";
        case FailureCode::endlessPlaylist: return "This playlist only leads to other playlists.";
        case FailureCode::playerBusy: return "The player is busy. Try again.";
            // clang-format on
    }
    // The code none gets here by its break. It has to be an empty string rather than null, from
    // which text() couldn't build a std::string.
    return "";
}

std::string Failure::text() const {
    std::string words = sentence();
    // The 2 is the length of "%1". Only the first one is replaced, and the argument isn't searched
    // in turn, so a "%1" inside it stays. With the argument "nas", noServer becomes: There is no
    // server called "nas". Where a sentence has no such place, the argument is ignored.
    if (const size_t place = words.find("%1"); place != words.npos) words.replace(place, 2, argument);
    return words;
}

// Can it go away without anybody's help? Some codes always may, some never do, and for the rest
// hasGivenBytes decides.
bool Failure::mayPass(bool hasGivenBytes) const {
    switch (code) {
        // Cards are put in again. Servers start anew, are switched off for a night, and have too many visitors.
        case FailureCode::diskAway:
        case FailureCode::noNetwork:
        case FailureCode::noServer:
        case FailureCode::serverUnreachable:
        case FailureCode::serverSilent:
        case FailureCode::serverFault:
        case FailureCode::serverBusy:
        case FailureCode::serverLost:
        case FailureCode::connectionRefused:
        case FailureCode::connectionClosed:
        case FailureCode::connectionLost:
        case FailureCode::connectionFailed:
            // Also when not a single byte has come: what is wrong here is the way to the file, or
            // what holds it, rather than the file.
            return true;
        // Somebody has to do something about these.
        case FailureCode::none:
        case FailureCode::stopped:
        case FailureCode::writingFailed:
        case FailureCode::folderForbidden:
        case FailureCode::diskFull:
        case FailureCode::fileTooLarge:
        case FailureCode::fileDeleted:
        case FailureCode::wrongLogin:
        case FailureCode::noAccess:
        case FailureCode::accountUnlinked:
        case FailureCode::smbMissing:
        case FailureCode::smbBroken:
        case FailureCode::curlMissing:
        case FailureCode::unknownDownload:
        case FailureCode::nothingInside:
        case FailureCode::notStreamable:
        case FailureCode::restMissing:
        case FailureCode::noDecoder:
        case FailureCode::playerBusy:
            // Bytes that came earlier change nothing here. Note that writingFailed is in this
            // group, but readingFailed isn't.
            return false;
        // The rest, such as notOnServer, unknownFormat or readingFailed, may be final or a passing
        // trouble. Bytes given before show that it has worked once, so notOnServer is final at a
        // first attempt, but may pass in the middle of a file. A new code ends up here without a
        // warning, unlike in sentence(), so whoever adds one has to decide on its group.
        default:
            return hasGivenBytes;
    }
}

// Narrower than it sounds: diskAway, diskFull and fileForbidden give false. For the three codes
// that count, mayPass() goes by hasGivenBytes.
bool Failure::isOfDisk() const {
    return code == FailureCode::noFile || code == FailureCode::readingFailed || code == FailureCode::systemError;
}
