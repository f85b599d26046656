#pragma once

#include <QString>

// Names on FTP servers are bytes in the encoding that the user has chosen. Addresses keep them as they came, escaped,
// so that a name that is shown wrongly still opens its file. Any thread.
namespace FtpNames {

QByteArray serverCharset();

// As Windows-1252 where the bytes aren't valid in the charset.
QString decoded(const QByteArray& bytes, const QByteArray& charset = serverCharset());

QString ofAddress(const QString& address, const QByteArray& charset);  // its last part

// The bytes of a path, or a part of one, from the download list. Older versions stored them as readable text.
QByteArray bytesOfStored(const QString& path);

}  // namespace FtpNames
