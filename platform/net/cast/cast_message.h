// What a cast receiver and its sender say to each other: a protocol buffer behind its length in four bytes.
#pragma once

#include <QByteArray>
#include <optional>

struct CastMessage {
    static constexpr qsizetype headerSize = 4, largest = 64 * 1024;

    QByteArray source, destination;
    QByteArray space;    // says what the payload is about
    QByteArray payload;  // a text; binary ones are read as empty

    QByteArray framed() const;
    static std::optional<CastMessage> parse(QByteArrayView body);  // without the length; nothing when it is damaged
};
