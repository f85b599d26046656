#pragma once

#include "app/shell/picker_view_controller.h"

// From which size on a film that is being converted gets a preview. Entries count hundreds of megabytes.
class MinSizePreviewController : public PickerViewController {
    Q_OBJECT
  public:
    MinSizePreviewController(const QString& title, const QString& current,
                             std::function<void(const QString& entry)> chosen);

  protected:
    void viewDidLoad() override;
};
