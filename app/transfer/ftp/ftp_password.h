#pragma once

#include <QString>

// Of our own FTP server: six digits, always the same on this device, so that those who have saved them needn't type
// them again. They lie in a file that nobody else can read. Not for the main thread.
namespace FtpPassword {

QString kept();  // made at first
void keep(const QString& password);
QString made();  // a new one; any thread

}  // namespace FtpPassword
