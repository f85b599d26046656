#pragma once

#include "platform/ui/screens/view_controller.h"

class ScrollView;

// A help text: headings and paragraphs. The texts are resources/help/LANGUAGE/TOPIC.txt, in which a heading begins with
// "# " and an empty line ends a paragraph.
class HelpTextViewController : public ViewController {
    Q_OBJECT
  public:
    HelpTextViewController(const QString& title, const QString& topic);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    const QString topic_;
    ScrollView* scrollView_ = nullptr;
};
