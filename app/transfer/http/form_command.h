#pragma once

#include <QHash>
#include <QString>

// What the transfer page's dialog posts: make a folder, rename or delete. The form's first field says which.
class FormCommand {
  public:
    explicit FormCommand(const QByteArray& body);

    QString folderUri() const { return fields_.value("folder"); }  // of the page that sent it; empty if it doesn't say
    // Answers what to tell the user when it fails, else nothing.
    QString carryOut(const QString& folder) const;

  private:
    QString verb_;
    QHash<QString, QString> fields_;
};

// The path of what a browser calls `name` in this folder; empty unless that is one visible name.
QString pathOfName(const QString& folder, const QString& name);
