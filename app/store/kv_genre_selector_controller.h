#pragma once

#include "app/store/store_list_controller.h"

// The genres of "Music" or "Movies". Their charts open in the same pane.
class KVGenreSelectorController : public StoreListController {
    Q_OBJECT
  public:
    explicit KVGenreSelectorController(const QString& superGenre);

  protected:
    void viewDidLoad() override;

  private:
    void rowTapped(RowIndex row) override;

    const QString superGenre_;
};
