#include "platform/ui/popover.h"

#include <QKeyEvent>

#include "platform/ui/card_layer.h"
#include "platform/ui/navigation_controller.h"

namespace {

const QSize usualSize(320, 300);

}  // namespace

class Popover::Panel : public CardLayer {
  public:
    Panel(Popover* popover, QWidget* window) : CardLayer(window, Level::Screen, new Card(popover)), m_popover(popover) {
        setDimming(window->width() < measure::narrow ? 0.5 : 0.2);
        setClosesOutside(true);
        refused = [this] {
            if (m_popover) m_popover->dismiss();
        };
        View* view = popover->m_content->view();
        view->setParent(card());
        view->show();
        popover->m_content->changeAppearance(true, animation::fade);
    }

    ~Panel() override { letGo(); }

    void letGo() {
        ViewController* content = m_popover ? m_popover->m_content.data() : nullptr;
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
        if (m_popover && m_popover->m_content && m_popover->m_content->offerKey(event)) {
            event->accept();
            return;
        }
        CardLayer::keyPressEvent(event);
    }

  private:
    // The content with a frame around it.
    class Card : public View {
      public:
        explicit Card(Popover* popover) : m_popover(popover) {
            setBackground(ColorRole::Pane);
            setBorder(ColorRole::Line);
            setCornerRadius(measure::radius);
        }
        QSize sizeHint() const override {
            if (!m_popover) return usualSize;
            if (!m_popover->m_size.isEmpty()) return m_popover->m_size;
            const QSize preferred = m_popover->m_content ? m_popover->m_content->preferredSize() : QSize();
            return preferred.isEmpty() ? usualSize : preferred;
        }

      protected:
        void layoutChildren() override {
            if (!m_popover || !m_popover->m_content || !m_popover->m_content->isViewLoaded()) return;
            View* view = m_popover->m_content->view();
            if (view->parentWidget() != this) return;
            view->setGeometry(rect().adjusted(1, 1, -1, -1));
            view->clipToRadius(measure::radius - 1);
        }

      private:
        QPointer<Popover> m_popover;
    };

    QPointer<Popover> m_popover;
};

Popover::Popover(ViewController* content, QObject* parent) : QObject(parent), m_content(content) {
    if (!content->parent()) content->setParent(this);
    content->m_popover = this;
    connect(content, &ViewController::preferredSizeChanged, this, [this] {
        if (m_panel) m_panel->setNeedsLayout();
    });
}

Popover::~Popover() {
    if (m_panel) {
        m_panel->letGo();
        m_panel->close(0);
    }
}

void Popover::setContentSize(const QSize& size) {
    m_size = size;
    if (m_panel) m_panel->setNeedsLayout();
}

void Popover::present(QWidget* from, const QRect& rect, Arrow arrow) {
    QWidget* window = CardLayer::windowFor(from);
    if (!window || !m_content) return;
    if (m_panel && m_panel->isClosing()) delete m_panel;
    const bool fresh = !m_panel;
    if (fresh) m_panel = new Panel(this, window);
    m_panel->setAnchor(from, rect, arrow);
    if (fresh) m_panel->open();
}

void Popover::dismiss() {
    if (!isVisible()) return;
    m_panel->close();
    if (m_content) m_content->changeAppearance(false, animation::fade);
    emit closed();
}

bool Popover::isVisible() const {
    return m_panel && !m_panel->isClosing();
}
