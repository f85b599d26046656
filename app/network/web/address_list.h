#pragma once

#include <QStringList>

class PropertyList;

// A stored list of addresses, each at most once, in the order in which they came. Their passwords go to the credential
// store, also those that older versions left in the file. Main thread.
class AddressList {
  public:
    // An entry is an address, and perhaps "&friendly_name=" and a name after it.
    static QString addressOf(const QString& entry);
    static std::optional<QString> nameOf(const QString& entry);

    explicit AddressList(const QString& fileName);

    QStringList entries() const;
    void add(const QString& entry);
    void remove(const QString& entry);

  private:
    PropertyList& file_;
};
