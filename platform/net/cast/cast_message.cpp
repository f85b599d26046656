/*
 * Writes and reads the protobuf message of the cast protocol by hand. Each field is a varint key,
 * made of field number and wire type, followed by its value. framed() puts the length of the body
 * in front, whereas parse() expects the body alone.
 */
#include "platform/net/cast/cast_message.h"

#include <QtEndian>

namespace {

// These numbers go over the wire, counting up from 1 to 6, so their order must stay.
enum Field { protocolVersion = 1, sourceId, destinationId, nameSpace, payloadType, payloadText };
enum WireType { number = 0, eightBytes = 1, counted = 2, fourBytes = 5 };

QByteArray varint(quint64 value) {
    QByteArray bytes;
    // Seven bits a byte, lowest first, with the top bit set while more follow: 300 becomes 0xAC
    // 0x02.
    for (; value >= 0x80; value >>= 7) bytes += char(value | 0x80);
    return bytes + char(value);
}

QByteArray zero(Field field) {
    return varint(field << 3 | number) + varint(0);
}

QByteArray text(Field field, const QByteArray& value) {
    return varint(field << 3 | counted) + varint(value.size()) + value;
}

std::optional<quint64> takeVarint(QByteArrayView& bytes) {
    quint64 value = 0;
    // Ten bytes at most. Nothing is returned when the bytes run out before one without the top
    // bit.
    for (int shift = 0; shift < 64 && !bytes.isEmpty(); shift += 7) {
        const quint8 byte = bytes.front();
        bytes = bytes.sliced(1);
        value |= quint64(byte & 0x7f) << shift;
        if (byte < 0x80) return value;
    }
    return {};
}

// How many bytes of a field are left after its key and its number or length.
std::optional<quint64> takeSize(quint64 wireType, QByteArrayView& bytes) {
    switch (wireType) {
        case number:
            // The number itself is dropped; it has been consumed, so nothing is left to skip.
            return takeVarint(bytes) ? std::optional<quint64>(0) : std::nullopt;
        case counted:
            return takeVarint(bytes);
        case eightBytes:
            return 8;
        case fourBytes:
            return 4;
        default:
            return {};
    }
}

}  // namespace

QByteArray CastMessage::framed() const {
    const QByteArray body = zero(protocolVersion) + text(sourceId, source) + text(destinationId, destination) +
                            text(nameSpace, space) + zero(payloadType) + text(payloadText, payload);
    QByteArray header(headerSize, 0);
    qToBigEndian(quint32(body.size()), header.data());
    return header + body;
}

std::optional<CastMessage> CastMessage::parse(QByteArrayView body) {
    CastMessage message;
    while (!body.isEmpty()) {
        const auto key = takeVarint(body);
        const auto size = key ? takeSize(*key & 7, body) : std::nullopt;
        // Compared unsigned, before the cast, so that a huge length can't turn negative.
        if (!size || *size > quint64(body.size())) return {};
        const QByteArray value = body.first(qsizetype(*size)).toByteArray();
        body = body.sliced(value.size());
        const quint64 field = *key >> 3;
        // A repeated field keeps its last value, a missing one stays empty, and others are
        // skipped.
        if (field == sourceId) message.source = value;
        if (field == destinationId) message.destination = value;
        if (field == nameSpace) message.space = value;
        if (field == payloadText) message.payload = value;
    }
    return message;
}
