#pragma once

#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/text_field.h"

// The controls above a web page. It only lays them out: in one line, or with fields below where it is narrow.
class BrowserBar : public View {
  public:
    explicit BrowserBar(QWidget* parent);

    void setHasSearch(bool hasSearch);  // which may need another height
    void setLoading(bool loading);      // a turning sign takes the place of the refresh button
    int heightForWidth(int width) const override;

    Button* const backButton;
    Button* const forwardButton;
    Button* const bookmarkButton;
    TextField* const urlField;
    TextField* const searchField;
    Button* const refreshButton;

  protected:
    void layoutChildren() override;

  private:
    bool hasSearch_ = false;
    ActivityIndicator* const busy_;
    Separator* const line_;
};
