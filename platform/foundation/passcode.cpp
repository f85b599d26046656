#include "platform/foundation/passcode.h"

#include <QCryptographicHash>
#include <QPasswordDigestor>
#include <QRandomGenerator>
#include <QStringList>

namespace {

constexpr int rounds = 60000;
constexpr int maximumRounds = 10'000'000;
constexpr int saltWords = 4;
constexpr quint64 hashLength = 32;
const QLatin1StringView scheme("$pbkdf2-sha256$");

QByteArray derive(const QString& passcode, const QByteArray& salt, int times) {
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, passcode.toUtf8(), salt, times, hashLength);
}

bool equalInConstantTime(const QByteArray& a, const QByteArray& b) {
    if (a.size() != b.size()) return false;
    int difference = 0;
    for (qsizetype i = 0; i < a.size(); ++i) difference |= a[i] ^ b[i];
    return difference == 0;
}

}  // namespace

namespace Passcode {

QString hashed(const QString& passcode) {
    quint32 random[saltWords];
    QRandomGenerator::system()->fillRange(random);
    const QByteArray salt(reinterpret_cast<const char*>(random), sizeof random);
    return scheme + QString::number(rounds) + u'$' + QString::fromLatin1(salt.toHex()) + u'$' +
           QString::fromLatin1(derive(passcode, salt, rounds).toHex());
}

Check check(const QString& typed, const QString& stored) {
    if (typed.isEmpty() || stored.isEmpty()) return {};
    if (!stored.startsWith(scheme)) {
        const bool matches = equalInConstantTime(typed.toUtf8(), stored.toUtf8());
        return {matches, matches};
    }
    const QStringList fields = stored.mid(scheme.size()).split(u'$');
    const int times = fields.value(0).toInt();
    if (fields.size() != 3 || times < 1 || times > maximumRounds) return {};
    const QByteArray hash = derive(typed, QByteArray::fromHex(fields[1].toLatin1()), times);
    const bool matches = equalInConstantTime(hash, QByteArray::fromHex(fields[2].toLatin1()));
    return {matches, matches && times < rounds};
}

}  // namespace Passcode
