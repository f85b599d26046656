/*
 * Translates between the bytes of names on an FTP server and readable text, in the charset from
 * the settings.
 */
#include "app/network/ftp/ftp_names.h"

#include <QRegularExpression>

#include "app/data/settings_store.h"
#include "platform/foundation/text_encoding.h"

namespace FtpNames {

QByteArray serverCharset() {
    // A missing or unknown setting means UTF-8.
    const TextEncoding* chosen = TextEncodings::named(SettingsStore::text("FTPEncodingKey"));
    return (chosen ? *chosen : TextEncodings::utf8()).charset;
}

QString decoded(const QByteArray& bytes, const QByteArray& charset) {
    if (const std::optional<QString> name = TextEncodings::decode(bytes, charset)) return *name;
    // Latin-1 gives every byte a character, so there is always a name to show.
    return TextEncodings::decode(bytes, "windows-1252").value_or(QString::fromLatin1(bytes));
}

QString ofAddress(const QString& address, const QByteArray& charset) {
    return decoded(QByteArray::fromPercentEncoding(address.section(u'/', -1).toLatin1()), charset);
}

QByteArray bytesOfStored(const QString& path) {
    // Only text made up wholly of unreserved characters, "/" and %XX counts as escaped: "%E9t%E9"
    // gives three bytes, while "50% off" is encoded as text.
    static const QRegularExpression escaped("^(?:[-A-Za-z0-9._~/]|%[0-9A-F]{2})*+$");
    if (escaped.match(path).hasMatch()) return QByteArray::fromPercentEncoding(path.toLatin1());
    return TextEncodings::encode(path, serverCharset()).value_or(path.toUtf8());
}

}  // namespace FtpNames
