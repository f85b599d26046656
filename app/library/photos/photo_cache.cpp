/*
 * Loads pictures one after another and keeps a handful of them. want() sets the order of need,
 * then starts thumbnails and loadNext(); each finished load() hands its result to keep() or
 * keepCloseUp() and calls loadNext() again, until the wanted ones are there in the right size.
 * image(), failure() and file() only look up what has been stored. Failures that may pass are
 * marked for another try after a pause or when the network changes.
 */
#include "app/library/photos/photo_cache.h"

#include <QCoreApplication>
#include <QPainter>
#include <cmath>
#include <span>

#include "app/data/library_files.h"
#include "app/data/passwords.h"
#include "app/data/resume_records.h"
#include "app/playback/remote_file.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/paths.h"
#include "platform/media/pictures/picture_size.h"
#include "platform/net/network_changes.h"

namespace {

constexpr double closeUpPixels = 8'000'000;  // in the picture's own shape: of a long one, every letter counts
constexpr double mostPixels = 4'500'000;     // of one page, however large the screen

const QString scheme = "documents:/";

// Drawings are often black on nothing, which can't be told from black on black.
QImage onPaper(QImage picture) {
    if (!picture.hasAlphaChannel()) return picture;
    const QImage small = picture.scaled(64, 64, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    int ink = 0, light = 0;
    for (int y = 0; y < small.height(); y++) {
        const auto* line = reinterpret_cast<const QRgb*>(small.constScanLine(y));  // premultiplied
        for (const QRgb pixel : std::span(line, size_t(small.width()))) {
            ink += qAlpha(pixel);
            light += std::max({qRed(pixel), qGreen(pixel), qBlue(pixel)});
        }
    }
    // Clear means that over 5 percent of the full opacity is missing. As colours are
    // premultiplied, light / ink is the brightness of what is drawn: 0 for pure black, up to 1 for
    // white. Only drawings at 0.3 or below get white painted beneath them.
    const bool isClear = ink < 0.95 * 255 * small.width() * small.height();
    if (!isClear || light > 0.3 * ink) return picture;
    QPainter painter(&picture);
    painter.setCompositionMode(QPainter::CompositionMode_DestinationOver);
    painter.fillRect(picture.rect(), Qt::white);
    return picture;
}

QSize enlarged(QSize picture) {
    // Keeps the shape and brings the area to closeUpPixels: 1000 x 2000 is 2 million pixels, so
    // the factor is 2 and the result 2000 x 4000. The lower bound of 1 prevents a division by
    // zero.
    return picture * std::sqrt(closeUpPixels / std::max(1.0, double(pixelsOf(picture))));
}

bool isRemote(const QString& path) {
    // Library addresses contain "://" as well, so they have to go through pathOf() first.
    return !Paths::isLocal(path) && path.contains("://");
}

PictureFile fetched(const PictureFile& file, const std::stop_token& stop, Failure& failure) {
    if (!isRemote(file.path)) {
        if (file.bytes.isEmpty() && !Disks::answers(file.path)) failure = FailureCode::diskAway;
        return file;
    }
    // Playlists keep addresses without their passwords. A refused one isn't sent again: that could shut us out.
    const Credentials::Account account = Passwords::accountOf(file.path);
    const bool lacksPassword = Passwords::isMissingIn(file.path);
    if (lacksPassword && Passwords::isRefused(account)) {
        failure = FailureCode::wrongLogin;
        return file;
    }
    const RemoteFile remote = fetchRemoteFile(withStoredPassword(file.path), stop);
    failure = remote.failure;
    // A refusal is noted only if the stored password was used, not one that stands in the address
    // itself.
    if (lacksPassword && failure.isLoginRefusal())
        noteRefusedPassword(file.path, failure.code == FailureCode::wrongLogin);
    // Without bytes the file keeps its remote path, so the next load asks the server again.
    return remote.bytes.isEmpty() ? file : PictureFile(remoteFileName(file.path), remote.bytes);
}

}  // namespace

PhotoCache::PhotoCache() {
    // The application waits for its background work before it ends.
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { loading_.request_stop(); });
}

PhotoCache::~PhotoCache() {
    loading_.request_stop();
}

QString PhotoCache::addressOf(const QString& path) {
    const QString root = LibraryFiles::libraryFolder();
    return path.startsWith(root + u'/') ? scheme + path.mid(root.size()) : path;
}

QString PhotoCache::pathOf(const QString& address) {
    return address.startsWith(scheme) ? LibraryFiles::libraryFolder() + address.mid(scheme.size()) : address;
}

void PhotoCache::want(const QStringList& addresses, QSize room, bool closeUp) {
    if (room.isEmpty()) return;
    // Whoever turns to a photo again tries its server again.
    const QString first = addresses.value(0);
    if (first != wanted_.value(0) && isRemote(pathOf(first)))
        pictures_.removeIf([&](const Picture& old) { return old.address == first && old.image.isNull(); });
    wanted_ = addresses.mid(0, capacity);
    // Limits the area but keeps the shape: 3840 x 2160 is about 8.3 million pixels, so it shrinks
    // by 0.74 to 2828 x 1591. Smaller rooms stay as they are.
    room_ = room * std::min(1.0, std::sqrt(mostPixels / double(pixelsOf(room))));
    wantedCloseUp_ = closeUp ? addresses.value(0) : QString();
    if (closeUp_.address != addresses.value(0)) closeUp_ = {};
    // This only asks the running load to end. loadingAddress_ stays set until its result is back,
    // so loadNext() below does nothing yet and is called again from there.
    if (!wanted_.contains(loadingAddress_)) loading_.request_stop();
    loadThumbnails();
    loadNext();
}

const PhotoCache::Picture* PhotoCache::find(const QString& address) const {
    for (const Picture& picture : pictures_) {
        if (picture.address == address) return &picture;
    }
    return nullptr;
}

std::optional<QImage> PhotoCache::image(const QString& address) const {
    if (address == wantedCloseUp_ && address == closeUp_.address && !closeUp_.image.isNull()) return closeUp_.image;
    // A stored null image is returned as it is, which tells callers that the picture failed; no
    // value means that it is still on its way.
    if (const Picture* picture = find(address)) return picture->image;
    const QImage thumbnail = thumbnails_.value(address);
    return thumbnail.isNull() ? std::nullopt : std::optional(thumbnail);
}

Failure PhotoCache::failure(const QString& address) const {
    const Picture* picture = find(address);
    return picture ? picture->failure : Failure();
}

std::optional<PictureFile> PhotoCache::file(const QString& address) const {
    if (const Picture* picture = find(address)) return picture->file;
    const QString path = pathOf(address);
    return isRemote(path) ? std::nullopt : std::optional<PictureFile>(path);
}

void PhotoCache::loadThumbnails() {
    for (const QString& address : thumbnails_.keys()) {
        if (!wanted_.contains(address)) thumbnails_.remove(address);
    }
    for (const QString& address : std::as_const(wanted_)) {
        if (find(address) || thumbnails_.contains(address) || isRemote(pathOf(address))) continue;
        // The null entry marks the thumbnail as asked for, since want() may come again before it
        // is ready. It stays if there is none, which prevents endless tries.
        thumbnails_.insert(address, {});
        runInBackground(
            this, [address, room = room_] { return readPicture(pathOf(address), room, PictureVersion::thumbnail); },
            [this, address](const QImage& thumbnail) {
                if (thumbnail.isNull() || !thumbnails_.contains(address)) return;
                thumbnails_[address] = thumbnail;
                emit loaded();
            });
    }
}

void PhotoCache::loadNext() {
    if (!loadingAddress_.isEmpty()) return;
    // The close-up goes first, shaped like the image at hand. A failed one is stored with its
    // address too, so it isn't loaded again at once.
    if (!wantedCloseUp_.isEmpty() && wantedCloseUp_ != closeUp_.address)
        return load(wantedCloseUp_, enlarged(image(wantedCloseUp_).value_or(QImage()).size()),
                    &PhotoCache::keepCloseUp);
    for (const QString& address : std::as_const(wanted_)) {
        const Picture* picture = find(address);
        // Another room means that the window has changed or that askAgain() has cleared it. Failed
        // pictures are stored with their room as well, or this would load them forever.
        if (!picture || picture->room != room_) return load(address, room_, &PhotoCache::keep);
    }
}

void PhotoCache::load(const QString& address, QSize room, void (PhotoCache::*take)(const Picture&)) {
    loadingAddress_ = address;
    // A stop source can't be taken back once it has been asked to stop, so each load gets a new
    // one.
    loading_ = {};
    runInBackground(
        this,
        [address, room, known = file(address).value_or(address), stop = loading_.get_token()] {
            Failure failure;
            const PictureFile file = fetched(known, stop, failure);
            const QImage image = failure.empty() ? onPaper(readPicture(file, room)) : QImage();
            return Picture{address, room, image, file, failure};
        },
        [this, take](const Picture& picture) {
            loadingAddress_.clear();
            // An empty result after a stop says nothing about the picture, so it isn't stored as a
            // failure. One that was finished anyway is still of use.
            if (!picture.image.isNull() || !loading_.stop_requested()) (this->*take)(picture);
            picture.failure.mayPass(false) ? askAgainLater() : void(patience_ = {});
            loadNext();
            emit loaded();
        });
}

void PhotoCache::keep(const Picture& picture) {
    const Picture* old = find(picture.address);
    // If a reload fails, the picture that was there stays visible, now with the failure beside it.
    const QImage stillThere = old && !picture.failure.empty() ? old->image : picture.image;
    pictures_.removeIf([&](const Picture& one) { return one.address == picture.address; });
    pictures_.append(picture);
    pictures_.last().image = stillThere;
    if (pictures_.size() <= capacity) return;
    // There is always one to find: addresses in pictures_ are unique, and wanted_ holds no more
    // than capacity of them, so one of capacity + 1 isn't wanted.
    pictures_.erase(std::find_if(pictures_.cbegin(), pictures_.cend(),
                                 [this](const Picture& old) { return !wanted_.contains(old.address); }));
}

void PhotoCache::askAgainLater() {
    // One pending try serves all pictures that failed.
    if (delayed_.isPending("ask")) return;
    if (!networkChanges_) {
        networkChanges_ = std::make_unique<NetworkChanges>();
        connect(networkChanges_.get(), &NetworkChanges::changed, this, [this] {
            patience_.hurry();
            askAgain();
        });
    }
    if (const auto pause = patience_.nextPause()) delayed_.after(int(pause->count()), "ask", [this] { askAgain(); });
}

// What is said of it stays until there is an answer.
void PhotoCache::askAgain() {
    for (Picture& picture : pictures_) {
        // Clearing the room makes loadNext() take the picture for outdated, while its image and
        // failure remain for the viewer.
        if (picture.failure.mayPass(false)) picture.room = {};
    }
    if (closeUp_.failure.mayPass(false)) closeUp_ = {};
    loadNext();
}

void PhotoCache::keepCloseUp(const Picture& picture) {
    // The viewer may have turned to another photo while this one was being loaded.
    if (picture.address == wanted_.value(0)) closeUp_ = picture;
}
