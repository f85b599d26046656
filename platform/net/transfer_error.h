#pragma once

#include <QString>

// Why a request to a server came to nothing, whatever its protocol.
enum class TransferError {
    none,  // also when the caller itself has ended it
    badAddress,
    noSuchHost,
    unreachable,
    silent,
    untrusted,
    lost,
    loginNeeded,
    loginRefused,
    forbidden,
    notFound,
    refused,
    serverFault,
    busy,  // the server has as many visitors as it wants, or as many of us
    nonsense,
    webPage,  // instead of a file
    cannotResume,
    noDataConnection,  // of FTP
    noLibrary,         // libcurl
    encryptedOnly,     // an FTP server that insists on what we don't speak
};

// A localized sentence; empty for `none`.
QString describe(TransferError error, const QString& host);
