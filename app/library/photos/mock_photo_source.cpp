/*
 * Plays a source whose photos arrive at once, after two seconds, in two parts or not at all,
 * depending on the type bits and on whether a second list is given. What has arrived is in
 * photos_, what is still to come in tempPhotos_; fakeLoadReady() moves one into the other and has
 * adoptPhotos() number the result.
 */
#include "app/library/photos/mock_photo_source.h"

QString MockPhoto::urlFor(Version version) const {
    if (version == Version::large || version == Version::medium) return url;
    return version == Version::small || version == Version::thumbnail ? smallUrl : QString();
}

MockPhotoSource::MockPhotoSource(int type, const QString& title, const Photos& photos,
                                 const std::optional<Photos>& photos2)
    : type_(type), title_(title), photos_(photos2 ? photos : Photos()), tempPhotos_(photos2.value_or(photos)) {
    connect(&fakeLoadTimer_, &QTimer::timeout, this, &MockPhotoSource::fakeLoadReady);
    adoptPhotos();
    if (!(type & delayed) && !photos2) fakeLoadReady();
}

int MockPhotoSource::totalOfPhotos() const {
    return maxPhotoIndex() + 1 + (type_ & variableCount ? 0 : int(tempPhotos_.size()));
}

const MockPhoto* MockPhotoSource::imageAtIndex(int index) const {
    // The pointer leads into photos_, so it must not be kept across a load or a delivery.
    if (index < 0 || index > maxPhotoIndex() || !photos_->at(index)) return nullptr;
    return &*photos_->at(index);
}

void MockPhotoSource::load(int cachePolicy) {
    if (!(cachePolicy & fromNetwork)) return;
    emit loadStarted();
    photos_.reset();
    fakeLoadTimer_.start(2000);
}

void MockPhotoSource::fakeLoadReady() {
    // The timer repeats, so without this it would deliver every two seconds.
    fakeLoadTimer_.stop();
    if (type_ & failing) return emit loadFailed();
    if (!photos_) photos_.emplace();
    photos_->removeIf([](const std::optional<MockPhoto>& photo) { return !photo; });
    photos_->append(std::exchange(tempPhotos_, {}));
    adoptPhotos();
    emit loadFinished();
}

void MockPhotoSource::adoptPhotos() {
    for (int index = 0; index <= maxPhotoIndex(); index++) {
        std::optional<MockPhoto>& photo = (*photos_)[index];
        if (!photo) continue;
        photo->photoSource = this;
        photo->index = index;
    }
}
