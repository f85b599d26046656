#pragma once

#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/view_controller.h"

// One setting to type. It is stored when the screen goes, whichever way that happens.
class TextSettingViewController : public ViewController {
    Q_OBJECT
  public:
    struct Input {
        QString key;
        QString title;
        QString whenBlank;                  // stored instead of nothing
        Keyboard keyboard = Keyboard::Url;  // Number: the setting is a whole number
        QString unit;
    };
    explicit TextSettingViewController(const Input& input);
    ~TextSettingViewController() override;

    TextField* field() const { return field_; }

  protected:
    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewWillDisappear() override;
    void viewDidLayout() override;
    void touchesEnded(const TouchEvent& event) override;

  private:
    void save();

    const Input input_;
    TextField* field_ = nullptr;
    QString stored_;  // as far as this screen knows
};
