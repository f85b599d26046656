/*
 * Holds the photos of a viewer in two parts: those delivered, and those pending until
 * deliverPhotos() appends them. Delivery happens in the constructor, by a call from outside, or
 * two seconds after load(). Whatever changes the delivered list ends with adoptPhotos(), so that
 * each photo's index matches its place.
 */
#include "app/library/photos/photo_list.h"

QString PhotoItem::urlFor(Version version) const {
    if (version == Version::large || version == Version::medium) return url;
    return version == Version::small || version == Version::thumbnail ? smallUrl : QString();
}

PhotoList::PhotoList(int type, const QString& title, const Photos& photos, const std::optional<Photos>& photos2)
    : type_(type), title_(title), photos_(photos2 ? photos : Photos()), pendingPhotos_(photos2.value_or(photos)) {
    connect(&deliveryTimer_, &QTimer::timeout, this, &PhotoList::deliverPhotos);
    adoptPhotos();
    if (!(type & delayed) && !photos2) deliverPhotos();
}

int PhotoList::photoCount() const {
    // With 3 delivered and 2 pending this is 5, or 3 with variableCount.
    return lastPhoto() + 1 + (type_ & variableCount ? 0 : int(pendingPhotos_.size()));
}

const PhotoItem* PhotoList::photoAt(int index) const {
    if (index < 0 || index > lastPhoto() || !photos_->at(index)) return nullptr;
    return &*photos_->at(index);
}

void PhotoList::remove(int index) {
    // The index must be that of a delivered photo; it isn't checked here. Pointers from photoAt()
    // are no longer valid afterwards.
    photos_->removeAt(index);
    adoptPhotos();
}

void PhotoList::load(int cachePolicy) {
    if (!(cachePolicy & fromNetwork)) return;
    emit loadStarted();
    photos_.reset();
    deliveryTimer_.start(2000);
}

void PhotoList::deliverPhotos() {
    deliveryTimer_.stop();
    if (type_ & failing) return emit loadFailed();
    if (!photos_) photos_.emplace();
    // Empty slots go before the pending photos are added: A, empty, B and a pending C become A, B,
    // C with indexes 0 to 2.
    photos_->removeIf([](const std::optional<PhotoItem>& photo) { return !photo; });
    photos_->append(std::exchange(pendingPhotos_, {}));
    adoptPhotos();
    emit loadFinished();
}

void PhotoList::adoptPhotos() {
    for (int index = 0; index <= lastPhoto(); index++) {
        std::optional<PhotoItem>& photo = (*photos_)[index];
        if (!photo) continue;
        photo->photoSource = this;
        photo->index = index;
    }
}
