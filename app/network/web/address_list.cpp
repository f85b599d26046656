/*
 * Keeps a list of addresses in a property list file, with passwords taken out. Whatever goes in
 * passes through addTo(), both new entries and, on construction, those already in the file.
 */
#include "app/network/web/address_list.h"

#include "app/data/library_files.h"
#include "app/data/passwords.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr QLatin1StringView nameMarker("&friendly_name=");

void addTo(QVariantList& list, const QString& entry) {
    const QString address = AddressList::addressOf(entry);
    // The name is cut off before the password is taken and put back after it. Duplicates are then
    // sought in the form that is stored.
    const QString harmless = Passwords::takeFrom(address) + entry.mid(address.size());
    if (!list.contains(harmless)) list.append(harmless);
}

}  // namespace

QString AddressList::addressOf(const QString& entry) {
    // Without a marker the index is -1, for which left() returns the whole entry.
    return entry.left(entry.indexOf(nameMarker));
}

std::optional<QString> AddressList::nameOf(const QString& entry) {
    const qsizetype marker = entry.indexOf(nameMarker);
    // No marker gives no name, while a marker with nothing after it gives an empty one.
    return marker < 0 ? std::nullopt : std::optional(entry.mid(marker + nameMarker.size()));
}

AddressList::AddressList(const QString& fileName) : file_(PropertyList::at(LibraryFiles::storeFile(fileName))) {
    if (file_.list().isEmpty()) return;
    file_.changeList([](QVariantList& list) {
        for (const QVariant& entry : std::exchange(list, {})) addTo(list, entry.toString());
    });
}

QStringList AddressList::entries() const {
    return QVariant(file_.list()).toStringList();
}

void AddressList::add(const QString& entry) {
    file_.changeList([&](QVariantList& list) { addTo(list, entry); });
}

void AddressList::remove(const QString& entry) {
    // Needs the entry exactly as entries() returns it; one that still has its password wouldn't
    // match.
    file_.changeList([&](QVariantList& list) { list.removeAll(entry); });
}
