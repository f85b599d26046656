/*
 * Shows a view controller's view in a card beside a widget and takes it back afterwards. present()
 * builds a Panel that borrows the view, dismiss() starts its fade, and letGo() removes the view
 * before the card is deleted. The panel can outlive the popover, so it reaches it through a
 * QPointer.
 */
#include "platform/ui/layers/popover.h"

#include <QKeyEvent>

#include "platform/ui/layers/card_layer.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

const QSize usualSize(320, 300);

}  // namespace

class Popover::Panel : public CardLayer {
  public:
    Panel(Popover* popover, QWidget* window) : CardLayer(window, Level::Screen, new Card(popover)), popover_(popover) {
        setDimming(window->width() < measure::narrow ? 0.5 : 0.2);
        setClosesOutside(true);
        refused = [this] {
            if (popover_) popover_->dismiss();
        };
        View* view = popover->content_->view();
        view->setParent(card());
        view->show();
        popover->content_->changeAppearance(true, animation::fade);
    }

    ~Panel() override { letGo(); }

    // The card would delete the view as its child, so the view is taken out first. The parent
    // check lets this run repeatedly and leaves alone a view that has moved elsewhere.
    void letGo() {
        ViewController* content = popover_ ? popover_->content_.data() : nullptr;
        if (!content || !content->isViewLoaded() || content->view()->parentWidget() != card()) return;
        content->changeAppearance(false, 0);
        content->settleAppearance();
        content->view()->hide();
        content->view()->clipToRadius(0);
        content->view()->setParent(nullptr);
    }

  protected:
    void gone() override { letGo(); }

    void keyPressEvent(QKeyEvent* event) override {
        // The content is offered keys before the card, Escape and Return included.
        if (popover_ && popover_->content_ && popover_->content_->offerKey(event)) {
            event->accept();
            return;
        }
        CardLayer::keyPressEvent(event);
    }

  private:
    // The content with a frame around it.
    class Card : public View {
      public:
        explicit Card(Popover* popover) : popover_(popover) {
            setBackground(ColorRole::Pane);
            setBorder(ColorRole::Line);
            setCornerRadius(measure::radius);
        }
        QSize sizeHint() const override {
            if (!popover_) return usualSize;
            const QSize preferred = popover_->content_ ? popover_->content_->preferredSize() : QSize();
            // One missing dimension is enough for the usual size: 0 by 400 gives 320 by 300.
            return preferred.isEmpty() ? usualSize : preferred;
        }

      protected:
        void layoutChildren() override {
            if (!popover_ || !popover_->content_ || !popover_->content_->isViewLoaded()) return;
            View* view = popover_->content_->view();
            if (view->parentWidget() != this) return;
            // Leaves one point for the border; the inner radius shrinks by the same point.
            view->setGeometry(rect().adjusted(1, 1, -1, -1));
            view->clipToRadius(measure::radius - 1);
        }

      private:
        QPointer<Popover> popover_;
    };

    QPointer<Popover> popover_;
};

Popover::Popover(ViewController* content, QObject* parent) : QObject(parent), content_(content) {
    // A controller without a parent is adopted, and so deleted with the popover.
    if (!content->parent()) content->setParent(this);
    content->popover_ = this;
    connect(content, &ViewController::preferredSizeChanged, this, [this] {
        if (panel_) panel_->setNeedsLayout();
    });
}

Popover::~Popover() {
    if (panel_) {
        // Once the popover is gone, the panel's popover_ is null and its own letGo() does nothing,
        // so the view is taken back here.
        panel_->letGo();
        panel_->close(0);
    }
}

void Popover::present(QWidget* from, const QRect& rect, Arrow arrow) {
    QWidget* window = CardLayer::windowFor(from);
    if (!window || !content_) return;
    // A fading panel may still hold the view. Deleting it runs letGo() at once and clears panel_,
    // so a new one is made.
    if (panel_ && panel_->isClosing()) delete panel_;
    const bool fresh = !panel_;
    if (fresh) panel_ = new Panel(this, window);
    // A panel that is already open just moves to the new anchor.
    panel_->setAnchor(from, rect, arrow);
    if (fresh) panel_->open();
}

void Popover::dismiss() {
    if (!isVisible()) return;
    panel_->close();
    if (content_) content_->changeAppearance(false, animation::fade);
    // Sent without waiting for the fade. isVisible() is already false, so a slot may call
    // present() again.
    emit closed();
}

bool Popover::isVisible() const {
    return panel_ && !panel_->isClosing();
}
