#pragma once

#include "platform/ui/screens/view_controller.h"

class TextField;

// Asks for a name. Presented in a navigation controller of its own, or pushed onto one that is there; it goes away by
// itself once the name is saved.
class NameFormViewController : public ViewController {
    Q_OBJECT
  public:
    NameFormViewController(const QString& title, const QString& oldName);

  protected:
    virtual bool isPossible(const QString& name) const { return !name.isEmpty(); }
    // As much of the old name as the first letter typed replaces.
    virtual qsizetype replaceable() const { return oldName_.size(); }
    // Ends in saved(), perhaps later.
    virtual void save(const QString& name) = 0;
    void saved(const QString& problem);  // in words for the user; empty when all went well

    const QString oldName_;

    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewDidLayout() override;

  private:
    void setWaiting(bool isWaiting);
    void close();

    TextField* newName_ = nullptr;
    Button* save_ = nullptr;
};
