#pragma once

#include "platform/ui/button.h"
#include "platform/ui/controls.h"
#include "platform/ui/label.h"

class TableView;

// Plain: one text. Subtitle: details below it. Value: details at the right end.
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
    Label* textLabel() const { return m_text; }
    Label* detailLabel() const { return m_detail; }

    // How much of the film has been seen, 0 to 1, with a text for it. Beside the text where there is room, else after
    // the detail, which then has half of the line.
    void setProgress(double progress, const QString& text);
    void clearProgress();

    Accessory accessory() const { return m_accessory; }
    void setAccessory(Accessory accessory);
    void setAccessoryIcon(const Icon& icon, const QString& accessibleName);  // a lock, for instance
    bool isChecked() const { return m_checked; }
    void setChecked(bool checked);                             // for Check, Mark and Switch
    SwitchControl* switchControl() const { return m_switch; }  // null unless the accessory is a switch

    // Buttons before the accessory. They stay with the cell when it is used again: add them when it is made.
    Button* addButton(const Icon& icon, const QString& accessibleName);

    void setHighlights(bool highlights);  // false: no change of look when touched or selected
    bool isHighlighted() const { return m_selected || m_pressed; }
    void setDimmed(bool dimmed);  // can't be chosen now
    void setSeparator(bool visible);

    View* content() const { return m_content; }  // between the icon and the buttons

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
    int accessoryWidth() const;

    CellStyle m_style;
    Icon m_icon;
    View* m_content;
    Label* m_text;
    Label* m_detail;
    Label* m_progressText = nullptr;
    ProgressBar* m_progressBar = nullptr;
    Accessory m_accessory = Accessory::None;
    Icon m_accessoryIcon;
    bool m_checked = false;
    SwitchControl* m_switch = nullptr;
    QList<Button*> m_buttons;
    bool m_highlights = true;
    bool m_pressed = false;
    bool m_selected = false;
    bool m_dimmed = false;
    bool m_separator = true;
    Place m_place;
    QByteArray m_kind;
};
