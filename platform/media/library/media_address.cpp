#include "platform/media/library/media_address.h"

#include <QUrl>

namespace {

const QStringList folderNames{"music", "movies", "pictures"};  // by MediaFolder

// Without dots and slashes, so that the type in front of it stays the address's extension.
QString idOf(const MediaFile& file) {
    return QString::fromLatin1(QUrl::toPercentEncoding(folderNames[int(file.folder)] + u'/' + file.place, {}, "."));
}

QString extensionOf(const MediaFile& file) {
    return file.place.sliced(file.place.lastIndexOf(u'.') + 1);
}

}  // namespace

namespace MediaAddress {

QString ofLibraryItem(const MediaFile& file, bool isMovie) {
    QString type = extensionOf(file).toLower();
    if (type != u"mp3" && type != u"mp4") type = isMovie ? "m4v" : "m4a";
    return "ipod-library://item/item." + type + "?id=" + idOf(file);
}

QString ofCameraVideo(const MediaFile& file) {
    const QString type = extensionOf(file).toUpper();
    return "assets-library://asset/asset." + type + "?id=" + idOf(file) + "&ext=" + type;
}

bool isLibraryItem(const QString& address) {
    return address.startsWith(u"ipod-library://");
}

bool isCameraVideo(const QString& address) {
    return address.startsWith(u"assets-library://");
}

QString resolve(const QString& address) {
    if (!isLibraryItem(address) && !isCameraVideo(address)) return address;
    const QString id = QUrl::fromPercentEncoding(address.section("?id=", 1).section(u'&', 0, 0).toUtf8());
    const qsizetype folder = folderNames.indexOf(id.section(u'/', 0, 0));
    const QString root = folder < 0 ? QString() : pathOf(MediaFolder(folder)), place = id.section(u'/', 1);
    if (root.isEmpty() || place.isEmpty() || id.contains(u"/.")) return address;
    return root + u'/' + place;
}

}  // namespace MediaAddress
