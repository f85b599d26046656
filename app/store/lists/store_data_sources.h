// A list of the store as the rows of a table. The country is the one in use when a source is made.
#pragma once

#include "app/store/feeds/store_models.h"

class TableCell;
class TableView;

// Joins a model to the table: the controller loads and watches model(), and reads rows from the
// other methods. Sources own their models, so replacing a source ends its model as well.
class StoreDataSource {
  public:
    // Sources are deleted through a pointer to this class.
    virtual ~StoreDataSource() = default;

    virtual StoreModel& model() = 0;
    virtual int rowCount() const = 0;
    virtual int rowHeight() const = 0;
    virtual TableCell* cellForRow(TableView& table, int row) const = 0;
    virtual QString titleForEmpty() const;
};

class StoreItemRows : public StoreDataSource {
  public:
    explicit StoreItemRows(StoreContentType type);
    StoreItemRows(StoreContentType type, const StoreGenre& genre);
    StoreItemRows(StoreContentType type, const QString& searchTerm);

    // The narrower return type gives access to feeds() without a cast.
    StoreListModel& model() override { return model_; }
    // Read from the model each time, so the table must be reloaded when the model's rows change.
    int rowCount() const override { return int(model_.feeds().size()); }
    int rowHeight() const override;
    TableCell* cellForRow(TableView& table, int row) const override;
    QString titleForEmpty() const override;

  private:
    // Film charts and film searches share one cell class and height.
    bool hasMovies() const { return isMovieChart(type_) || type_ == StoreContentType::movieSearch; }

    const StoreContentType type_;
    StoreListModel model_;
};

class GenreRows : public StoreDataSource {
  public:
    explicit GenreRows(const QString& superGenre);

    // Callers that know they hold a GenreRows reach subGenres() through this type.
    GenreListModel& model() override { return model_; }
    int rowCount() const override { return int(model_.subGenres().size()); }
    int rowHeight() const override;
    TableCell* cellForRow(TableView& table, int row) const override;

  private:
    GenreListModel model_;
};
