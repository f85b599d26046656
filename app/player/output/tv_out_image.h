#pragma once

#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"

// Stands in for a film that is seen elsewhere. Touches pass through it.
class TvOutImage : public View {
    Q_OBJECT
  public:
    explicit TvOutImage(QWidget* parent);
    void tell(const Icon& icon, const QString& where);

  protected:
    void layoutChildren() override;

  private:
    ImageView* icon_;
    Label* label_;
};
