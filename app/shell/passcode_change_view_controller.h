#pragma once

#include <functional>

#include "app/data/passcodes.h"
#include "platform/ui/screens/view_controller.h"

class PasscodeForm;
class TextField;

// Lets somebody who knows the passcode do something: switch it off, lock or unlock a folder. Where there is no passcode
// yet, asks for a new one, twice, and keeps it. Lies on a navigation stack and goes back by itself; going back without
// the passcode changes nothing.
class PasscodeChangeViewController : public ViewController {
    Q_OBJECT
  public:
    PasscodeChangeViewController(PasscodeOf what, std::function<void()> confirmed = {});

  protected:
    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewDidLayout() override;

  private:
    void confirm();
    void askAgain(TextField* field, const QString& why);

    const PasscodeOf what_;
    const std::function<void()> confirmed_;
    const bool isNew_;
    PasscodeForm* form_ = nullptr;
    TextField* first_ = nullptr;
    TextField* second_ = nullptr;  // of a new passcode
};
