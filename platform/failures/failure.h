// What went wrong with a file, on its way or with a server: a code that programs tell apart, words for people, and
// whether it passes by itself. Both players and all that asks a server answer with one of these.
#pragma once
#include <string>

// Each has its sentence in failure.cpp, and that its translations in resources/translations/.
enum class FailureCode {
    none,
    stopped,

    // Files
    noFile,
    fileForbidden,
    isFolder,
    emptyFile,
    cannotOpen,
    systemError,
    readingFailed,
    writingFailed,
    folderForbidden,
    diskFull,
    fileTooLarge,  // for its disk, however much room there is
    fileDeleted,   // while it was being written
    diskAway,

    // Addresses and servers
    unknownProtocol,
    unplayableAddress,
    badAddress,
    noNetwork,
    noServer,
    serverUnreachable,
    serverSilent,
    serverUntrusted,
    connectionRefused,
    connectionClosed,
    connectionLost,
    serverLost,
    connectionFailed,
    loginNeeded,
    wrongLogin,
    noAccess,  // or a wrong login: some servers don't tell
    accountUnlinked,
    requestRefused,
    serverForbids,
    notOnServer,
    noShare,
    serverFault,
    serverBusy,  // it has as many visitors as it wants, or as many of us
    senselessAnswer,
    webPage,
    fileChanged,
    cannotResume,
    noDataConnection,  // of FTP
    ftpEncrypted,
    smbTooOld,
    smbMissing,
    smbBroken,
    curlMissing,
    unknownDownload,

    // Contents
    unknownFormat,
    nothingInside,
    notStreamable,
    restMissing,  // of a download that can't be played without it
    noDecoder,
    emptyPlaylist,
    longPlaylist,
    endlessPlaylist,
    playerBusy,
};

// What errno says of what didn't fit after a write: that the disk is full, or has no files as long as this one.
// None for anything else.
FailureCode whyItDoesntFit(int error);

struct Failure {
    Failure() = default;
    Failure(FailureCode code, std::string argument = {}) : code(code), argument(std::move(argument)) {}

    bool empty() const { return code == FailureCode::none; }
    void clear() { *this = {}; }

    const char* sentence() const;  // in English, with "%1" where the argument belongs
    std::string text() const;      // the same with the argument in its place

    // Whether it is worth asking again, later and without a question to anybody. Who has sent bytes of this file
    // before will send the rest, whatever is said now: it may be a Wi-Fi's login page that says it, or a server that
    // is up before its disks. Only what needs somebody's hand ends it.
    bool mayPass(bool hasGivenBytes) const;
    bool isLoginRefusal() const { return code == FailureCode::wrongLogin || code == FailureCode::noAccess; }
    bool isOfDisk() const;  // which may only be away

    FailureCode code = FailureCode::none;
    std::string argument;  // a server's name, a protocol, the system's own words; most codes have none
};
