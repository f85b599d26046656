#pragma once

#include <QObject>
#include <QSizeF>
#include <QTimer>
#include <climits>
#include <optional>

class PhotoList;

struct PhotoItem {
    enum class Version { none, large, medium, small, thumbnail };
    QString urlFor(Version version) const;

    QString url, smallUrl;  // see PhotoCache
    QSizeF size{0, 0};
    PhotoList* photoSource = nullptr;
    int index = INT_MAX;  // until a source has it
};

// The photos that a viewer pages through. They may be delivered later, or in two parts. Main thread.
class PhotoList : public QObject {
    Q_OBJECT
  public:
    enum Type { normal = 0, delayed = 1, variableCount = 2, failing = 4 };
    using Photos = QList<std::optional<PhotoItem>>;  // with empty slots
    static constexpr int fromNetwork = 4;            // the bit of a cache policy that asks for a new delivery

    PhotoList(int type, const QString& title, const Photos& photos, const std::optional<Photos>& photos2 = {});

    const QString& title() const { return title_; }
    int photoCount() const;
    int lastPhoto() const { return photos_ ? int(photos_->size()) - 1 : -1; }  // of those delivered
    const PhotoItem* photoAt(int index) const;                                 // null where there is none
    void remove(int index);

    bool isLoading() const { return deliveryTimer_.isActive(); }
    bool isLoaded() const { return photos_.has_value(); }
    void load(int cachePolicy);
    void cancel() { deliveryTimer_.stop(); }
    void deliverPhotos();  // delivers what is pending

  signals:
    void loadStarted();
    void loadFinished();
    void loadFailed();

  private:
    void adoptPhotos();

    const int type_;
    const QString title_;
    std::optional<Photos> photos_;
    Photos pendingPhotos_;  // still to be delivered
    QTimer deliveryTimer_;
};
