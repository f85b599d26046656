#pragma once

#include <functional>

#include "platform/ui/controls/icon.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// A list of which one entry is current. Entries are texts as they are stored; what people see may differ.
struct Picker {
    QString title;
    QStringList entries;
    std::function<QString(const QString& entry)> shown;  // the localized entry, unless given
    std::function<Icon(const QString& entry)> icon;
    bool staysOpen = false;              // after a choice, for those whose effect is seen at once
    std::function<QString()> kept = {};  // the choice that counts, for those that stay open: a full disk takes no other

    QString textOf(const QString& entry) const;
};

// The lists that settings and the playback screen offer.
namespace pickers {

Picker subtitleEncoding();  // "Auto Detect" and all encodings
Picker fileNameEncoding();
Picker subtitleColor();
Picker subtitleBorderColor();
Picker cacheSize();  // megabytes
Picker rtspProtocol();
Picker mmsProtocol();
Picker seekInterval();
Picker seekGesture();
Picker theme();
Picker slideTime();  // seconds

}  // namespace pickers

class PickerViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    PickerViewController(Picker picker, const QString& current, std::function<void(const QString& entry)> chosen);

    TableView* table() const { return table_; }

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    int rowCount(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const Picker picker_;
    QString current_;
    const std::function<void(const QString&)> chosen_;
    TableView* table_ = nullptr;
};
