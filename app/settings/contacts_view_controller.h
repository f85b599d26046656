#pragma once

#include "app/shell/picker_view_controller.h"

// The makers' pages elsewhere. A tap opens one in the web browser, and marks it.
class ContactsViewController : public PickerViewController {
    Q_OBJECT
  public:
    ContactsViewController();
};
