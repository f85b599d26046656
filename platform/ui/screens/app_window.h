#pragma once

#include "platform/ui/screens/view_controller.h"

// A window of the application. Screens, sheets, popovers and alerts live inside it.
class AppWindow : public View {
    Q_OBJECT
  public:
    explicit AppWindow(QWidget* parent = nullptr);
    ~AppWindow() override;

    ViewController* root() const { return root_; }
    void setRoot(ViewController* controller);  // adopted if it has no parent

    static AppWindow* main();  // the first one that was made; null if there is none

  signals:
    void rotated(Orientation orientation);

  protected:
    void layoutChildren() override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

  private:
    QPointer<ViewController> root_;
    Orientation orientation_ = Orientation::Landscape;
};
