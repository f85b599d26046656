#pragma once

#include "platform/ui/screens/view_controller.h"

enum class Arrow { Any, Left, Right, Up, Down };  // where it points to; Left means that the popover is to the right

// A small window that belongs to a button. In a narrow window it comes from the bottom instead.
// A tap outside or Escape closes it. It can be presented again; it owns its content as all containers do.
class Popover : public QObject {
    Q_OBJECT
  public:
    explicit Popover(ViewController* content, QObject* parent = nullptr);
    ~Popover() override;

    ViewController* content() const { return content_; }

    // Also moves one that shows, for instance after the window has turned.
    void present(QWidget* from, const QRect& rect = {}, Arrow arrow = Arrow::Any);
    void dismiss();
    bool isVisible() const;

  signals:
    void closed();

  private:
    class Panel;
    QPointer<ViewController> content_;
    QPointer<Panel> panel_;
};
