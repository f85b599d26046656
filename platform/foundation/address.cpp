#include "platform/foundation/address.h"

#include <QRegularExpression>

// Not by QUrl, which respells addresses, and gives up on passwords that were typed with a bare "/", "?" or "#".
QString withoutPassword(const QString& url) {
    static const QRegularExpression login(
        R"(^((?:[a-z][a-z0-9+.-]*://)++)"  // one scheme may wrap another
        R"([^:/?#\[]*):)"                  // the user
        R"((?!\d+[/?#]))"                  // unless that was a host, and this is its port
        R"([^@]*@(?:[^/?#@]*@)*)",         // the password, up to the last "@" before the host
        QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch match = login.match(url);
    return match.hasMatch() ? match.captured(1) + u'@' + url.mid(match.capturedEnd()) : url;
}

QString unescaped(const QString& address) {
    QStringList parts = address.split('/');
    for (QString& part : parts) {
        const QByteArray bytes = QByteArray::fromPercentEncoding(part.toUtf8());
        part = bytes.isValidUtf8() ? QString::fromUtf8(bytes) : QString::fromLatin1(bytes);
    }
    return parts.join('/');
}
