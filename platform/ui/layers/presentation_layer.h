// Carries a controller that lies above everything else in its window.
#pragma once

#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/screens/view_controller.h"

class PresentationLayer : public OverlayLayer {
    Q_OBJECT
  public:
    PresentationLayer(QWidget* window, ViewController* controller, Presentation style);
    ~PresentationLayer() override;

    ViewController* content() const { return controller_; }
    bool isFullScreen() const { return style_ == Presentation::FullScreen; }
    void present(std::function<void()> done);
    void dismiss(std::function<void()> done);

    // Who is seen and who is covered, after a change of layers or of the window's root.
    static void updateAppearances(QWidget* window, int duration);

  protected:
    void appear(double part) override;
    void gone() override;
    void escape() override;
    void keyPressEvent(QKeyEvent* event) override;
    void layoutChildren() override;

  private:
    QRect place() const;

    QPointer<ViewController> controller_;
    Presentation style_;
    View* card_;
    double part_ = 0;
    bool adopted_ = false;
    std::function<void()> done_;
};
