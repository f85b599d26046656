/*
 * Holds back the sign for a delay of 300, so that a quick answer brings none. Both end() and a
 * cancel delete the object, and end() first calls off a sign still to come.
 */
#include "app/shell/opening_wait.h"

#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/app_window.h"

OpeningWait::OpeningWait() : QObject(AppWindow::main()) {
    constexpr int unnoticed = 300;
    delayed_.after(unnoticed, "sign", [this] {
        overlay_ = std::make_unique<ActivityOverlay>(localized("Loading..."));
        overlay_->setCancel(localized("Cancel"));
        connect(overlay_.get(), &ActivityOverlay::cancelled, this, &QObject::deleteLater);
    });
}

OpeningWait::~OpeningWait() = default;

void OpeningWait::end() {
    delayed_.cancelAll();
    overlay_.reset();
    deleteLater();
}
