#pragma once

#include <functional>

#include "app/data/passcodes.h"
#include "app/shell/folder_door.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"

class PasscodeForm;
class TextField;

// Asks for a passcode and goes away by itself once it is right.
class PasscodeGateViewController : public ViewController {
    Q_OBJECT
  public:
    // The passcode of Vesmira itself, which has no way round it.
    explicit PasscodeGateViewController(std::function<void()> unlocked);
    // The passcode of all locked folders, with a way to cancel.
    explicit PasscodeGateViewController(std::function<void(const FolderPass& pass)> unlocked,
                                        const QString& title = {});

  protected:
    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewDidLayout() override;
    bool keyPressed(QKeyEvent* event) override;

  private:
    bool check();

    const PasscodeOf what_;
    std::function<void(const FolderPass& pass)> unlocked_;
    const QString title_;  // else what is locked
    DelayedCalls delayed_;
    PasscodeForm* form_ = nullptr;
    TextField* field_ = nullptr;
};
