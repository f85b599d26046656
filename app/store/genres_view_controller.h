#pragma once

#include "app/store/store_list_controller.h"

// The genres of "Music" or "Movies". Their charts open in the same pane.
class GenresViewController : public StoreListController {
    Q_OBJECT
  public:
    explicit GenresViewController(const QString& superGenre);

  protected:
    void viewDidLoad() override;

  private:
    void rowTapped(RowIndex row) override;

    const QString superGenre_;
};
