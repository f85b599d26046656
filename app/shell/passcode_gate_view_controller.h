#pragma once

#include <functional>

#include "app/data/passcodes.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"

class PasscodeForm;
class TextField;

// Asks for a passcode and goes away by itself once it is right.
class PasscodeGateViewController : public ViewController {
    Q_OBJECT
  public:
    PasscodeGateViewController(PasscodeOf what, std::function<void()> unlocked, const QString& title = {});
    // The passcode of Vesmira itself, which has no way round it.
    explicit PasscodeGateViewController(std::function<void()> unlocked);
    // The passcode of all locked folders, with a way to cancel. When it is right, the notice "PasswordEnter" carries
    // `folderName` under "UnlockFolderNameKey" back to whoever asked.
    explicit PasscodeGateViewController(const QString& folderName);

  protected:
    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewDidLayout() override;
    bool keyPressed(QKeyEvent* event) override;

  private:
    bool check();

    const PasscodeOf what_;
    std::function<void()> unlocked_;
    const QString title_;  // else what is locked
    DelayedCalls delayed_;
    PasscodeForm* form_ = nullptr;
    TextField* field_ = nullptr;
};

// Opens something at once, or after the passcode of the locked folders when it lies in one of them.
void openWithPasscode(bool isGuarded, std::function<void()> open, const QString& title = {});
// Wi-Fi transfer, which shows all folders to whoever asks.
void openTransferWithPasscode(std::function<void()> open);
