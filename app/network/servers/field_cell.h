#pragma once

#include "platform/ui/controls/text_field.h"
#include "platform/ui/tables/table_cell.h"

// A row of a form: its text, and a field beside it.
class FieldCell : public TableCell {
    Q_OBJECT
  public:
    FieldCell();

    TextField* field() const { return field_; }
    void setLabelWidth(int width);  // the same for all rows, so that their fields line up

    std::function<void(const QString& text)> edited;
    std::function<bool()> editNext;  // where Return leads; false after the last one

  protected:
    void layoutContent(const QRect& content) override;

  private:
    TextField* field_;
    int labelWidth_ = 100;
};
