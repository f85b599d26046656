#pragma once

#include "platform/ui/screens/view_controller.h"

class PageView;

// The guide that comes with the application, help.htm among the help texts. For a navigation stack.
class HelpViewController : public ViewController {
    Q_OBJECT
  public:
    HelpViewController();

    PageView* page() const { return page_; }
    void info();  // back to the page's start, from wherever its links led

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    PageView* page_ = nullptr;
};
