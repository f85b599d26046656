#include "platform/media/pictures/picture_file.h"

#include <QBuffer>
#include <QColorSpace>
#include <QDir>
#include <QImageReader>
#include <QTemporaryFile>
#include <mutex>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/freed_memory.h"
#include "platform/foundation/replace_file.h"
#include "platform/media/library/media_folders.h"
#include "platform/media/pictures/heif_picture.h"
#include "platform/media/pictures/picture_size.h"

namespace {

constexpr qint64 mostJpegPixels = 4 * mostDecodedPixels;  // these are made smaller while they are decoded

// Qt refuses what takes more than 128 megabytes.
void allowLargePictures() {
    constexpr int bytesPerPixel = 4;
    QImageReader::setAllocationLimit(int(mostDecodedPixels * bytesPerPixel >> 20) + 1);
}

QImage readWithQt(QImageReader& reader, QSize room) {
    const QSize size = reader.size();
    const bool isJpeg = reader.format() == "jpeg";
    static std::once_flag once;
    std::call_once(once, allowLargePictures);
    if (size.isEmpty() || pixelsOf(size) > (isJpeg ? mostJpegPixels : mostDecodedPixels)) return {};
    reader.setAutoTransform(true);
    if (reader.transformation() & QImageIOHandler::TransformationRotate90) room.transpose();
    // Qt would shrink two colours to the same two, and make dots of the letters on a scanned page.
    const bool hasTwoColours = reader.imageFormat() == QImage::Format_Mono;
    if (const QSize shrunk = shrunkInto(size, room); shrunk != size && !hasTwoColours) reader.setScaledSize(shrunk);
    return reader.read();
}

std::unique_ptr<QIODevice> open(const PictureFile& file) {
    if (file.bytes.isEmpty()) return DiskNames::open(file.path);
    auto buffer = std::make_unique<QBuffer>();
    buffer->setData(file.bytes);
    buffer->open(QIODevice::ReadOnly);
    return buffer;
}

bool copyBytes(QIODevice& from, QFile& to) {
    while (!from.atEnd()) {
        const QByteArray bytes = from.read(1 << 20);
        if (bytes.isEmpty() || to.write(bytes) != bytes.size()) return false;
    }
    return to.flush() && waitForDisk(to.handle());
}

}  // namespace

QImage readPicture(const PictureFile& file, QSize room, PictureVersion version) {
    constexpr auto ordinary = DiskNames::Kind::file;
    if (file.bytes.isEmpty() && DiskNames::kindOf(file.path).untilKnown(ordinary) != ordinary) return {};
    const auto device = open(file);
    QImageReader reader(device.get());
    reader.setDecideFormatFromContent(true);
    if (reader.canRead() && version == PictureVersion::thumbnail) return {};
    QImage image = reader.canRead() ? readWithQt(reader, room) : readHeifPicture(file, room, version);
    image.convertTo(image.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    if (image.width() > room.width() || image.height() > room.height())
        image = image.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    if (image.colorSpace().isValid()) image.convertToColorSpace(QColorSpace::SRgb);
    giveBackFreedMemory();
    return image;
}

bool saveToPhotoAlbum(const PictureFile& file) {
    const QString album = pathOf(MediaFolder::pictures);
    const auto original = open(file);
    if (album.isEmpty() || !original->isOpen() || !QDir().mkpath(album)) return false;
    QTemporaryFile copy(album + "/.vesmira-XXXXXX");
    if (!copy.open() || !copyBytes(*original, copy)) return false;
    const auto* onDisk = qobject_cast<QFile*>(original.get());
    copy.setPermissions((onDisk ? onDisk->permissions() : QFile::Permissions()) | QFile::ReadOwner | QFile::WriteOwner);
    const QString name = file.path.section(u'/', -1);
    QString target = album + u'/' + name;
    for (int number = 2; QFileInfo::exists(target) || QFileInfo(target).isSymLink(); number++)
        target = album + u'/' + DiskNames::numbered(name, number);
    if (!copy.rename(target)) return false;  // never over another file
    copy.setAutoRemove(false);
    return true;
}
