/*
 * Offers five fixed sizes in a picker and shows each in a readable unit.
 */
#include "app/settings/min_size_preview_controller.h"

#include "platform/foundation/decimal_text.h"

namespace {

QString formatSizeForPreviwSize(const QString& entry) {
    const int hundreds = entry.toInt();
    // Below ten the digits get two zeros: "6" gives "600MB". From ten on the number is divided by
    // 10.0, not 10, to keep the fraction: 15 becomes 1.5, with "GB" after it.
    return hundreds < 10 ? QString::asprintf("%d00MB", hundreds) : decimalText(hundreds / 10.0, 1) + "GB";
}

}  // namespace

MinSizePreviewController::MinSizePreviewController(const QString& title, const QString& current,
                                                   std::function<void(const QString&)> chosen)
    : PickerViewController({title, {"6", "8", "10", "15", "20"}, formatSizeForPreviwSize}, current, std::move(chosen)) {
}

void MinSizePreviewController::viewDidLoad() {
    PickerViewController::viewDidLoad();
    table()->setSeparators(false);
}
