/*
 * Finds file servers by sending NetBIOS questions over UDP and collecting what comes back within
 * short rounds. query() builds the packets, parse() drops all but positive responses, and Asker
 * holds the socket and the addresses to ask. findHosts() goes two ways: a broadcast finds the
 * nodes, then each is asked for its status, which holds its names. findAddresses() broadcasts the
 * names themselves and takes the sender of an answer as the address. Both check the stop token
 * only between rounds.
 */
#include "platform/net/netbios.h"

#include <QDataStream>
#include <QDeadlineTimer>
#include <QNetworkDatagram>
#include <QNetworkProxy>
#include <QRandomGenerator>
#include <QSet>
#include <QUdpSocket>

#include "platform/net/local_network.h"

// The packets are those of RFC 1002.
namespace {

enum Question : quint16 { nameQuery = 0x20, nodeStatus = 0x21 };
constexpr quint16 isResponse = 0x8000, errorBits = 0x000f, broadcastWithRecursion = 0x0110, isGroupName = 0x8000;
constexpr quint16 servicePort = 137;
constexpr int nameLength = 15;
constexpr char fileServer = 0x20;  // the byte after a name says what it names

// Unset, the broadcast addresses of all networks are asked. An Asker copies the list when it is
// made, so a later change doesn't touch a search that is running.
std::optional<QList<QHostAddress>> onlyAddresses;

QList<QHostAddress> everybody() {
    if (onlyAddresses) return *onlyAddresses;
    QList<QHostAddress> addresses;
    for (const LocalNetwork::Address& own : LocalNetwork::addresses()) {
        if (!own.broadcast.isNull()) addresses.append(own.broadcast);
    }
    return addresses;
}

QByteArray anyName() {
    // 16 bytes like any other name: the asterisk and 15 zeros.
    return QByteArray("*").leftJustified(nameLength + 1, '\0');
}

QByteArray query(quint16 id, Question question, const QByteArray& name) {
    QByteArray packet;
    QDataStream out(&packet, QIODevice::WriteOnly);
    // The id, the flags, one question and no answers; the last two counts, also zero, are written
    // as one number.
    out << id << quint16(question == nameQuery ? broadcastWithRecursion : 0) << quint16(1) << quint16(0) << quint32(0);
    out << quint8(2 * name.size());
    // Each byte becomes two letters, one for each half: 0x20 is sent as "CA", since 'A' + 2 is 'C'
    // and 'A' + 0 is 'A'. A name of 16 bytes thus takes 32.
    for (const uchar byte : name) out << quint8('A' + (byte >> 4)) << quint8('A' + (byte & 15));
    out << quint8(0) << quint16(question) << quint16(1);
    return packet;
}

struct Answer {
    QHostAddress sender;
    quint16 id = 0, question = 0;
    QByteArray data;
};

std::optional<Answer> parse(const QNetworkDatagram& datagram) {
    Answer answer{datagram.senderAddress()};
    QDataStream in(datagram.data());
    quint16 flags = 0, questions = 0, answers = 0, length = 0;
    in >> answer.id >> flags >> questions >> answers;
    // No questions may be repeated in the response, because the name of the first answer is
    // expected right after the header.
    if (!(flags & isResponse) || (flags & errorBits) || questions != 0 || answers == 0) return {};
    // The other two counts, of two bytes each.
    in.skipRawData(4);
    quint8 label = 0;
    for (in >> label; label != 0; in >> label) in.skipRawData(label);  // a failed read gives 0
    in >> answer.question;
    in.skipRawData(6);  // class and time to live
    in >> length;
    // May give less than the length promises, without changing the stream's status. serverNameIn()
    // therefore counts what is there.
    answer.data = in.device()->read(length);
    return in.status() == QDataStream::Ok ? std::optional(answer) : std::nullopt;
}

// Empty if this node serves no files.
QString serverNameIn(const QByteArray& status) {
    // 15 characters, the byte that says what is named, and two bytes of flags.
    constexpr int entrySize = nameLength + 3;
    // The first byte tells the number of entries, but only whole ones are read: of 5 promised in
    // 40 bytes, 39 / 18 leaves 2.
    const int count = status.isEmpty() ? 0 : std::min<int>(uchar(status[0]), int(status.size() - 1) / entrySize);
    for (int i = 0; i < count; i++) {
        const QByteArray entry = status.mid(1 + i * entrySize, entrySize);
        // The shift binds tighter than the mask: a first flag byte of 0x84 becomes 0x8400, whose
        // top bit marks a group.
        const bool isGroup = uchar(entry[nameLength + 1]) << 8 & isGroupName;
        if (entry[nameLength] == fileServer && !isGroup)
            return QString::fromLatin1(QByteArray(entry.left(nameLength).constData()).trimmed());
    }
    return {};
}

// Broadcasts get lost, above all on Wi-Fi: questions are asked in rounds.
class Asker {
  public:
    Asker() {
        socket_.setProxy(QNetworkProxy::NoProxy);  // the local network lies behind none
        socket_.bind(QHostAddress::AnyIPv4);
    }

    bool hasNetwork() const { return !everybody_.isEmpty(); }
    void ask(const QHostAddress& whom, const QByteArray& packet) { socket_.writeDatagram(packet, whom, servicePort); }
    void askEverybody(const QByteArray& packet) {
        for (const QHostAddress& address : everybody_) ask(address, packet);
    }
    // Nothing when the round is over.
    std::optional<Answer> next(const QDeadlineTimer& round) {
        while (!round.hasExpired()) {
            if (!socket_.hasPendingDatagrams() && !socket_.waitForReadyRead(int(round.remainingTime()))) break;
            // Packets that don't parse are passed over without ending the round.
            if (const std::optional<Answer> answer = parse(socket_.receiveDatagram())) return answer;
        }
        return {};
    }

    // Below 0x8000, so that adding a round or the index of a name doesn't overflow 16 bits, for up
    // to 32768 names.
    const quint16 firstId = quint16(QRandomGenerator::global()->bounded(0x8000));

  private:
    QUdpSocket socket_;
    const QList<QHostAddress> everybody_ = everybody();
};

}  // namespace

QStringList NetBios::findHosts(std::stop_token stop) {
    constexpr int rounds = 3, roundLength = 200;
    Asker asker;
    QStringList names;
    // Those whose status has come. A node whose status got lost isn't among them, and is asked
    // again when it answers the next round.
    QSet<QHostAddress> known;
    for (int round = 0; round < rounds && asker.hasNetwork() && !stop.stop_requested(); round++) {
        asker.askEverybody(query(quint16(asker.firstId + round), nameQuery, anyName()));
        const QDeadlineTimer end(roundLength);
        while (const std::optional<Answer> answer = asker.next(end)) {
            if (known.contains(answer->sender)) continue;
            if (answer->question == nameQuery) asker.ask(answer->sender, query(answer->id, nodeStatus, anyName()));
            if (answer->question != nodeStatus) continue;
            known.insert(answer->sender);
            const QString name = serverNameIn(answer->data);
            if (!name.isEmpty() && !names.contains(name) && names.size() < mostServers) names.append(name);
        }
    }
    return names;
}

QMap<QString, QHostAddress> NetBios::findAddresses(const QStringList& names, std::stop_token stop) {
    constexpr int rounds = 11, roundLength = 80;
    Asker asker;
    QMap<QString, QHostAddress> addresses;
    for (int round = 0; round < rounds && addresses.size() < names.size() && !stop.stop_requested(); round++) {
        for (int i = 0; i < names.size(); i++) {
            // Cut or padded to 15 characters, then the kind: "NAS" is followed by 12 spaces and
            // 0x20.
            const QByteArray name = names[i].toLatin1().leftJustified(nameLength, ' ', true) + fileServer;
            // The id carries the index of the name. It is the same in each round, so a late answer
            // to an earlier round still counts.
            if (!addresses.contains(names[i])) asker.askEverybody(query(quint16(asker.firstId + i), nameQuery, name));
        }
        const QDeadlineTimer end(roundLength);
        // Stops waiting as soon as there is an address for each name, instead of using up the
        // round.
        while (const std::optional<Answer> answer = addresses.size() < names.size() ? asker.next(end) : std::nullopt) {
            // A host names all of its addresses; the one that it answers from is one that we can reach.
            const int index = answer->id - asker.firstId;
            if (answer->question == nameQuery && index >= 0 && index < names.size())
                addresses.insert(names[index], answer->sender);
        }
    }
    return addresses;
}

void NetBios::limitTo(const std::optional<QList<QHostAddress>>& addresses) {
    onlyAddresses = addresses;
}
