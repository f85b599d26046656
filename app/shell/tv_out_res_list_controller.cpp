/*
 * Offers the modes of an external screen as texts in a picker; the entry tapped is turned back
 * into its mode, set on the second screen and then reported to the caller.
 */
#include "app/shell/tv_out_res_list_controller.h"

#include "platform/ui/screens/second_screen.h"

namespace {

// QSize(1920, 1080) becomes "1920x1080". The list, the mark and the lookup after a tap all depend
// on this one form.
QString entryOf(QSize mode) {
    return QStringLiteral("%1x%2").arg(mode.width()).arg(mode.height());
}

Picker pickerOf(const QString& title, const QList<QSize>& modes) {
    Picker picker{.title = title, .staysOpen = true};
    for (const QSize mode : modes) picker.entries.append(entryOf(mode));
    return picker;
}

}  // namespace

TVOutResListController::TVOutResListController(const QString& title, const QList<QSize>& availableScreenModes,
                                               QSize currentScreenMode,
                                               std::function<void(QSize, const QString&)> chosen)
    : PickerViewController(pickerOf(title, availableScreenModes), entryOf(currentScreenMode),
                           [=](const QString& entry) {
                               // The list and the callback are captured by copy, since the picker
                               // outlives the constructor's arguments.
                               for (const QSize mode : availableScreenModes) {
                                   if (entryOf(mode) != entry) continue;
                                   SecondScreen::shared().setMode(mode);
                                   return chosen(mode, entry);
                               }
                           }) {}
