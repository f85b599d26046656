/*
 * Walks down from the root element to its channel and collects each item as a flat list of child
 * elements. The reader only moves forward, so readItem() has to stop at the item's end for the
 * next enter() to find its sibling.
 */
#include "app/store/feeds/rss_reader.h"

#include <QXmlStreamReader>

namespace {

// Goes into the next child of this name; false at the end of the parent.
bool enter(QXmlStreamReader& xml, QStringView name) {
    while (xml.readNextStartElement()) {
        if (xml.qualifiedName() == name) return true;
        xml.skipCurrentElement();
    }
    return false;
}

RssItem readItem(QXmlStreamReader& xml) {
    RssItem item;
    while (xml.readNextStartElement()) {
        // Name and height are taken first, because reading the text moves the reader on to the end
        // tag.
        RssElement element{.name = xml.qualifiedName().toString(),
                           .height = xml.attributes().value("height").toString()};
        element.text = xml.readElementText(QXmlStreamReader::IncludeChildElements);
        item.append(element);
    }
    return item;
}

}  // namespace

std::optional<QList<RssItem>> readRssItems(const QByteArray& document) {
    QXmlStreamReader xml(document);
    // Off, so that a prefix the document never declares is no error.
    xml.setNamespaceProcessing(false);
    QList<RssItem> items;
    if (xml.readNextStartElement() && enter(xml, u"channel")) {
        while (enter(xml, u"item")) items.append(readItem(xml));
    }
    if (xml.hasError()) return std::nullopt;
    return items;
}
