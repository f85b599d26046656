#include "platform/net/transfer_error.h"

#include "platform/foundation/localization.h"

QString describe(TransferError error, const QString& host) {
    using enum TransferError;
    switch (error) {
        case none:
            return {};
        case badAddress:
            return localized("This address can't be used.");
        case noSuchHost:
            return localized("There is no server called \"%1\".").arg(host);
        case unreachable:
            return localized("The server can't be reached.");
        case silent:
            return localized("The server doesn't answer.");
        case untrusted:
            return localized("The server can't prove that it is \"%1\".").arg(host);
        case lost:
            return localized("The connection to the server was lost.");
        case loginNeeded:
            return localized("The server asks for a user name and a password.");
        case loginRefused:
            return localized("The user name or the password is wrong.");
        case forbidden:
            return localized("The server doesn't allow this file to be read.");
        case notFound:
            return localized("There is no such file on the server.");
        case refused:
            return localized("The server refused the request.");
        case serverFault:
            return localized("The server has a problem of its own.");
        case busy:
            return localized("The server is busy.");
        case nonsense:
            return localized("The server's answer makes no sense.");
        case webPage:
            return localized("The server sent a web page instead of the file.");
        case cannotResume:
            return localized("The server can't continue a download. Delete this one and start it again.");
        case noDataConnection:
            return localized("The server can't send data this way. Try switching \"Active Mode\" in the settings.");
        case encryptedOnly:
            return localized(
                "This server takes only encrypted connections, which Vesmira can't make by FTP. Allow plain FTP in its "
                "settings, or use SMB.");
        case noLibrary:
            return localized("This needs the library libcurl, which isn't installed.");
    }
    return {};
}
