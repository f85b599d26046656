#pragma once

#include <QList>
#include <QString>
#include <optional>

struct RssElement {
    QString name;  // with its prefix
    QString text;
    QString height;  // the attribute, of pictures
};
using RssItem = QList<RssElement>;

// The items of the document's channel; nothing if it is no XML. Never loads what a document refers to.
std::optional<QList<RssItem>> readRssItems(const QByteArray& document);
