#include "platform/ui/controls/name_tip.h"

#include <QEvent>

#include "platform/ui/controls/button.h"
#include "platform/ui/controls/label.h"

namespace {

constexpr int distance = 4;

class NameTips : public QObject {
  public:
    bool eventFilter(QObject* object, QEvent* event) override {
        switch (event->type()) {
            case QEvent::ToolTip:
                if (const auto& icon = *static_cast<Button*>(object); icon.title().isEmpty()) show(icon);
                return true;
            case QEvent::Leave:
            case QEvent::Hide:
            case QEvent::Move:
            case QEvent::MouseButtonPress:
                // Later: Qt tells hidden icons that they have moved in the midst of painting what fades.
                if (tip_) tip_->deleteLater();
                return false;
            default:
                return false;
        }
    }

  private:
    // Below the icon, or above it at the end of the window.
    void show(const Button& icon) {
        delete tip_;
        QWidget* window = icon.window();
        tip_ = new Label(icon.accessibleName(), TextStyle::Detail, window);
        tip_->setAttribute(Qt::WA_TransparentForMouseEvents);
        tip_->setColor(ColorRole::Text);
        tip_->setBackground(ColorRole::Raised);
        tip_->setBorder(ColorRole::Line);
        tip_->setCornerRadius(measure::radiusSmall);
        tip_->setAlignment(Qt::AlignCenter);
        const QRect place(icon.mapTo(window, QPoint()), icon.size());
        QRect area({}, QSize(tip_->sizeHint().width() + measure::margin, 28));
        area.moveCenter(place.center());
        area.moveTop(place.bottom() + distance);
        if (area.bottom() > window->height()) area.moveBottom(place.top() - distance);
        area.moveLeft(std::clamp(area.left(), distance, std::max(distance, window->width() - area.width() - distance)));
        tip_->setGeometry(area);
        tip_->show();
        tip_->raise();
    }

    QPointer<Label> tip_;
};

}  // namespace

void tellNameToMouse(Button* icon) {
    static auto* const tips = new NameTips;
    icon->installEventFilter(tips);
}
