#pragma once

#include "platform/ui/view.h"

class Button;
class Label;
class TextField;

// The middle of a passcode screen: a lock, what is asked for, fields one below another, a message and buttons.
class PasscodeForm : public View {
    Q_OBJECT
  public:
    PasscodeForm(const QString& title, QWidget* parent);

    TextField* addField(const QString& placeholder);
    Button* addButton(const QString& title, bool important = false);
    void setMessage(const QString& message);  // what went wrong; empty for nothing
    const QString& message() const;

  protected:
    void layoutChildren() override;

  private:
    View* lock_;
    Label* title_;
    Label* message_;
    QList<TextField*> fields_;
    QList<Button*> buttons_;
};
