#pragma once

#include "app/shell/picker_view_controller.h"

// The modes of an external screen. It stays after a choice, since that takes effect at once.
class TVOutResListController : public PickerViewController {
    Q_OBJECT
  public:
    // `chosen` gets the mode, and its text as the setting keeps it: "1920x1080".
    TVOutResListController(const QString& title, const QList<QSize>& availableScreenModes, QSize currentScreenMode,
                           std::function<void(QSize mode, const QString& entry)> chosen);
};
