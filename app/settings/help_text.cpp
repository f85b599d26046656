/*
 * Reads a help text from the built-in resources, trying one language after the other.
 */
#include "app/settings/help_text.h"

#include <QFile>

#include "platform/foundation/localization.h"

QString helpText(const QString& file) {
    // The first file that opens wins, so the order makes English the fallback.
    for (const QString& language : {preferredLanguage(), QStringLiteral("en")}) {
        QFile text(QStringLiteral(":/help/%1/%2").arg(language, file));
        if (text.open(QIODevice::ReadOnly)) return QString::fromUtf8(text.readAll());
    }
    return {};
}
