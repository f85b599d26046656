#pragma once

#include "platform/ui/controls/button.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"

class TableView;

// Plain: one text. Subtitle: details below it. Value: details at the right end. Texts take a second line where the row
// has room for it; what is too long even so loses its middle, as suits a file name.
enum class CellStyle { Plain, Subtitle, Value };
// Mark is a circle that is filled when checked, for choosing several rows.
enum class Accessory { None, Disclosure, Check, Mark, Switch };

// What a row shows. Cells come from TableView::cell() and are used again for other rows when they leave the screen, so
// set everything that differs between rows each time. Own cells derive from it, add their views to content() and place
// them in layoutContent().
class TableCell : public View {
    Q_OBJECT
  public:
    explicit TableCell(CellStyle style = CellStyle::Subtitle);

    void setStyle(CellStyle style);
    void setIcon(const Icon& icon);
    void setText(const QString& text);
    void setDetail(const QString& detail);
    Label* textLabel() const { return text_; }
    Label* detailLabel() const { return detail_; }

    // How much of the film has been seen, 0 to 1, with a text for it. Beside the text where there is room, else after
    // the detail, which then has half of the line.
    void setProgress(double progress, const QString& text);
    void clearProgress();

    Accessory accessory() const { return accessory_; }
    void setAccessory(Accessory accessory);
    void setAccessoryIcon(const Icon& icon, const QString& accessibleName);  // a lock, for instance
    bool isChecked() const { return checked_; }
    void setChecked(bool checked);                            // for Check, Mark and Switch
    SwitchControl* switchControl() const { return switch_; }  // null unless the accessory is a switch

    // Buttons before the accessory. They stay with the cell when it is used again: add them when it is made.
    Button* addButton(const Icon& icon, const QString& accessibleName);

    void setHighlights(bool highlights);  // false: no change of look when touched or selected
    bool isHighlighted() const { return selected_ || pressed_; }
    bool hasFrame() const { return place_.focused; }
    void setDimmed(bool dimmed);  // can't be chosen now
    void setMarked(bool marked);  // looks selected whatever is tapped: the row that plays
    void setSeparator(bool visible);

    View* content() const { return content_; }  // between the icon and the buttons

    virtual void prepareForReuse() {}

  signals:
    void switched(bool on);  // its switch, by the user; the table tells its source too

  protected:
    virtual void layoutContent(const QRect& content);  // places text and detail; override for own views
    virtual void highlightChanged() {}
    void layoutChildren() override;
    void paintEvent(QPaintEvent* event) override;

  private:
    friend class TableView;

    // What the table decides about the row's look.
    struct Place {
        bool grouped = false;  // on a card, of which this may be the first or last row
        bool first = false, last = false;
        int leading = 0, trailing = 0;  // room for the edit controls
        bool focused = false;           // by the keyboard
        bool moving = false;            // under the finger
        bool operator==(const Place&) const = default;
    };
    void setPlace(const Place& place);
    void setPressed(bool pressed);
    void setSelected(bool selected);
    void updateHighlight();
    bool looksSelected() const { return marked_ || (selected_ && highlights_); }
    int accessoryWidth() const;

    CellStyle style_;
    Icon icon_;
    View* content_;
    Label* text_;
    Label* detail_;
    Label* progressText_ = nullptr;
    ProgressBar* progressBar_ = nullptr;
    Accessory accessory_ = Accessory::None;
    Icon accessoryIcon_;
    bool checked_ = false;
    SwitchControl* switch_ = nullptr;
    QList<Button*> buttons_;
    bool highlights_ = true;
    bool pressed_ = false;
    bool selected_ = false;
    bool marked_ = false;
    bool dimmed_ = false;
    bool separator_ = true;
    Place place_;
    QByteArray kind_;
    QString shown_;  // the row that the table has given to it last: its key, or else its text
};
