// The store's lists as they are loaded. Main thread.
#pragma once

#include "app/store/feeds/store_item.h"
#include "app/store/feeds/store_request.h"

class StoreModel : public QObject {
    Q_OBJECT
  public:
    enum class State { notLoaded, loading, loaded, failed };

    void load(CachePolicy policy);  // nothing while it is loading
    State state() const { return state_; }
    const QDateTime& loadedTime() const { return loadedTime_; }  // invalid until a load has succeeded

  signals:
    void changed();  // its state

  protected:
    explicit StoreModel(const QString& query) : query_(query) {}  // without one it is an empty list

    const QString& query() const { return query_; }
    virtual void start(CachePolicy policy) = 0;  // calls request()
    // `take` gets what `read` made, or nothing after a failure. The load ends then, unless it makes another request.
    void request(const QString& address, CachePolicy policy, StoreRequest::Reader read,
                 std::function<void(const std::any& content)> take);

  private:
    void setState(State state);

    const QString query_;
    State state_ = State::notLoaded;
    QDateTime loadedTime_;
    std::unique_ptr<StoreRequest> request_;
};

// A chart, an album feed or what a search found.
class StoreListModel : public StoreModel {
  public:
    StoreListModel(const QString& RSSQuery, StoreContentType type) : StoreModel(RSSQuery), type_(type) {}

    const StoreItems& feeds() const { return feeds_; }  // those of the last load until the next has ended

  private:
    void start(CachePolicy policy) override;
    void searchAllMedia(CachePolicy policy);
    StoreRequest::Reader reader() const;

    const StoreContentType type_;
    StoreItems feeds_;
};

class GenreListModel : public StoreModel {
  public:
    GenreListModel(const QString& query, const QString& superGenre) : StoreModel(query), superGenre_(superGenre) {}

    const QList<StoreGenre>& subGenres() const { return subGenres_; }

  private:
    void start(CachePolicy policy) override;

    const QString superGenre_;
    QList<StoreGenre> subGenres_;
};
