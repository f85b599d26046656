#include "platform/ui/alert.h"

#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/ui/card_layer.h"
#include "platform/ui/controls.h"
#include "platform/ui/label.h"
#include "platform/ui/text_field.h"

namespace {

constexpr int padding = 20;
constexpr int gap = 8;
constexpr int alertWidth = 320;

// Children one below another, each as high as it wants to be.
class StackCard : public View {
  public:
    StackCard() {
        setBackground(ColorRole::Pane);
        setBorder(ColorRole::Line);
        setCornerRadius(measure::radiusLarge);
        QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        policy.setHeightForWidth(true);
        setSizePolicy(policy);
    }

    void add(QWidget* view, int spaceBefore) {
        view->setParent(this);
        view->show();
        m_items.append({view, spaceBefore});
        updateGeometry();
    }

    void setPadding(int left, int top, int right, int bottom) { m_padding = {left, top, right, bottom}; }
    void setWidth(int width) { m_width = width; }

    QSize sizeHint() const override { return {m_width, heightForWidth(m_width)}; }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override {
        return walk(width, [](QWidget*, const QRect&) {});
    }

  protected:
    void layoutChildren() override {
        walk(width(), [](QWidget* view, const QRect& place) { view->setGeometry(place); });
    }

  private:
    struct Item {
        QPointer<QWidget> view;
        int spaceBefore;
    };

    template <class Use>
    int walk(int width, Use use) const {
        const int inner = width - m_padding.left() - m_padding.right();
        int top = m_padding.top();
        bool first = true;
        for (const Item& item : m_items) {
            if (!item.view || item.view->isHidden()) continue;
            if (!first) top += item.spaceBefore;
            first = false;
            const int height =
                item.view->hasHeightForWidth() ? item.view->heightForWidth(inner) : item.view->sizeHint().height();
            const int wanted = height > 0 ? height : item.view->height();
            use(item.view, QRect(m_padding.left(), top, inner, wanted));
            top += wanted;
        }
        return top + m_padding.bottom();
    }

    QList<Item> m_items;
    QMargins m_padding{padding, padding, padding, padding};
    int m_width = alertWidth;
};

// Buttons side by side while their titles fit, else one below another.
class ButtonRow : public View {
  public:
    QList<Button*> buttons;

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override {
        const int rows = fitsSideBySide(width) ? 1 : buttons.size();
        return rows * measure::touch + (rows - 1) * gap;
    }
    QSize sizeHint() const override { return {alertWidth, heightForWidth(alertWidth)}; }

  protected:
    void layoutChildren() override {
        const int count = buttons.size();
        const bool beside = fitsSideBySide(width());
        const int each = (width() - (count - 1) * gap) / std::max(1, count);
        for (int i = 0; i < count; ++i) {
            if (beside) {
                buttons[i]->setGeometry(i * (each + gap), 0, each, measure::touch);
            } else {
                buttons[i]->setGeometry(0, i * (measure::touch + gap), width(), measure::touch);
            }
        }
    }

  private:
    bool fitsSideBySide(int width) const {
        const int count = buttons.size();
        if (count > 2) return false;
        for (Button* button : buttons) {
            if (button->sizeHint().width() > (width - (count - 1) * gap) / std::max(1, count)) return false;
        }
        return true;
    }
};

Label* addText(StackCard* card, const QString& text, bool title) {
    auto* label = new Label(text, title ? TextStyle::Title : TextStyle::Detail);
    if (!title) label->setFont(themeFont(15));
    label->setLines(0);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    card->add(label, gap);
    label->setVisible(!text.isEmpty());
    return label;
}

}  // namespace

// -- Alert -------------------------------------------------------------------

class Alert::Panel : public StackCard {
  public:
    Label *title, *message;
    View* extras = nullptr;
    QList<TextField*> fields;
    ButtonRow* row = new ButtonRow;
    int cancelButton = 0, dangerButton = -1;
    QPointer<CardLayer> layer;

    // Only the newest of several is seen; the others wait beneath it.
    static void updateStack(QWidget* window) {
        bool covered = false;
        const QList<OverlayLayer*> layers = OverlayLayer::layersIn(window);
        for (auto it = layers.rbegin(); it != layers.rend(); ++it) {
            auto* layer = qobject_cast<CardLayer*>(*it);
            if (!layer || layer->level() != OverlayLayer::Level::Alert || layer->isClosing()) continue;
            layer->card()->setVisible(!covered);
            covered = true;
        }
    }
};

Alert::Alert(const QString& title, const QString& message, const QStringList& buttons, int tag)
    : m_panel(new Panel), m_tag(tag) {
    m_panel->title = addText(m_panel, title, true);
    m_panel->message = addText(m_panel, message, false);
    for (int i = 0; i < buttons.size(); ++i) {
        auto* button = new Button(buttons[i], ButtonStyle::Raised, m_panel->row);
        connect(button, &Button::tapped, this, [this, i] { press(i); });
        m_panel->row->buttons.append(button);
    }
}

Alert::~Alert() {
    if (m_panel && m_panel->layer) {
        m_panel->layer->close();
    } else {
        delete m_panel;
    }
}

QString Alert::title() const {
    return m_panel ? m_panel->title->text() : QString();
}

QString Alert::message() const {
    return m_panel ? m_panel->message->text() : QString();
}

QStringList Alert::buttons() const {
    QStringList titles;
    if (m_panel) {
        for (Button* button : m_panel->row->buttons) titles.append(button->title());
    }
    return titles;
}

void Alert::setMessage(const QString& message) {
    if (!m_panel) return;
    m_panel->message->setText(message);
    m_panel->message->setVisible(!message.isEmpty());
    if (m_panel->layer) m_panel->layer->setNeedsLayout();
}

void Alert::setCancelButton(int index) {
    if (m_panel) m_panel->cancelButton = index;
}

void Alert::setDangerButton(int index) {
    if (m_panel) m_panel->dangerButton = index;
}

void Alert::setContent(QWidget* content) {
    if (m_panel) m_panel->add(content, 2 * gap);
}

TextField* Alert::addField(const QString& placeholder, bool secure) {
    if (!m_panel) return nullptr;
    auto* field = new TextField;
    field->setPlaceholder(placeholder);
    field->setSecure(secure);
    field->setKeyboard(Keyboard::Name);
    m_panel->add(field, m_panel->fields.isEmpty() ? 2 * gap : gap);
    m_panel->fields.append(field);
    return field;
}

QString Alert::fieldText(int index) const {
    return m_panel && index < m_panel->fields.size() ? m_panel->fields[index]->text() : QString();
}

void Alert::show(QWidget* in) {
    QWidget* window = CardLayer::windowFor(in);
    if (!m_panel || m_panel->layer) return;
    if (!window) {
        qWarning("Nowhere to show an alert: %s", qPrintable(message()));
        deleteLater();
        return;
    }
    const QList<Button*>& buttons = m_panel->row->buttons;
    if (!buttons.isEmpty()) {
        // What one probably came for stands out: the last button that isn't the way out.
        for (int i = buttons.size() - 1; i >= 0; --i) {
            if (i == m_panel->cancelButton && buttons.size() > 1) continue;
            buttons[i]->setStyle(i == m_panel->dangerButton ? ButtonStyle::Danger : ButtonStyle::Filled);
            break;
        }
        m_panel->add(m_panel->row, padding);
    } else {
        delete m_panel->row;
        m_panel->row = new ButtonRow;
        m_panel->row->setParent(m_panel);
        m_panel->row->hide();
    }
    auto* layer = new CardLayer(window, OverlayLayer::Level::Alert, m_panel);
    m_panel->layer = layer;
    layer->refused = [this] {
        if (m_panel) press(m_panel->cancelButton);
    };
    layer->confirmed = [this] {
        const int last = m_panel ? m_panel->row->buttons.size() - 1 : -1;
        if (last >= 0 && last != m_panel->dangerButton) press(last == m_panel->cancelButton ? 0 : last);
    };
    connect(layer, &QObject::destroyed, this, &QObject::deleteLater);
    layer->open();
    Panel::updateStack(window);
    if (!m_panel->fields.isEmpty()) {
        m_panel->fields.first()->beginEditing();
        connect(m_panel->fields.last(), &TextField::returned, layer, [layer] { layer->confirmed(); });
    }
}

void Alert::dismiss() {
    if (!isVisible()) {
        if (m_panel && !m_panel->layer) deleteLater();
        return;
    }
    QWidget* window = m_panel->window();
    m_panel->layer->close();
    Panel::updateStack(window);
    emit closed();
    deleteLater();
}

bool Alert::isVisible() const {
    return m_panel && m_panel->layer && !m_panel->layer->isClosing();
}

void Alert::press(int index) {
    if (!isVisible() || index < 0 || index >= m_panel->row->buttons.size()) return;
    QWidget* window = m_panel->window();
    m_panel->layer->close();
    Panel::updateStack(window);
    const QPointer<Alert> alive = this;
    emit answered(index);
    if (!alive) return;
    emit closed();
    deleteLater();
}

// -- Action sheet ------------------------------------------------------------

class ActionSheet::Panel : public StackCard {
  public:
    QPointer<CardLayer> layer;
    Button* cancel = nullptr;
};

ActionSheet::ActionSheet(const QString& title, const QStringList& buttons, int cancelIndex, int dangerIndex)
    : m_panel(new Panel), m_buttons(buttons), m_cancelIndex(cancelIndex) {
    m_panel->setPadding(gap, gap, gap, gap);
    m_panel->setWidth(300);
    if (!title.isEmpty()) {
        Label* label = addText(m_panel, title, false);
        label->setTextStyle(TextStyle::Detail);
    }
    for (int i = 0; i < buttons.size(); ++i) {
        auto* button = new Button(buttons[i], i == cancelIndex ? ButtonStyle::Raised : ButtonStyle::Plain);
        button->setFont(themeFont(16, QFont::Medium));
        if (i == dangerIndex) button->setColor(QColor(0xff, 0x6b, 0x6b));
        connect(button, &Button::tapped, this, [this, i] { press(i); });
        if (i == cancelIndex) {
            m_panel->cancel = button;
        } else {
            m_panel->add(button, 0);
        }
    }
    if (m_panel->cancel) m_panel->add(m_panel->cancel, gap);
}

ActionSheet::~ActionSheet() {
    if (m_panel && m_panel->layer) {
        m_panel->layer->close();
    } else {
        delete m_panel;
    }
}

void ActionSheet::show(QWidget* from, const QRect& rect) {
    QWidget* window = CardLayer::windowFor(from);
    if (!window || !m_panel || m_panel->layer) return;
    auto* layer = new CardLayer(window, OverlayLayer::Level::Alert, m_panel);
    m_panel->layer = layer;
    if (from && !from->isWindow()) {
        layer->setAnchor(from, rect, Arrow::Any);
        if (window->width() >= measure::narrow) layer->setDimming(0.2);
        // A tap beside it says the same, where there is a beside.
        if (m_panel->cancel && window->width() >= measure::narrow) m_panel->cancel->hide();
    } else {
        layer->setAtBottom();
    }
    layer->setClosesOutside(true);
    layer->refused = [this] { finish(m_cancelIndex); };
    connect(layer, &QObject::destroyed, this, &QObject::deleteLater);
    layer->open();
}

void ActionSheet::finish(int index) {
    if (!isVisible()) return;
    m_panel->layer->close();
    const QPointer<ActionSheet> alive = this;
    if (index >= 0) emit chosen(index);
    if (alive) deleteLater();
}

void ActionSheet::dismiss() {
    finish(-1);
}

bool ActionSheet::isVisible() const {
    return m_panel && m_panel->layer && !m_panel->layer->isClosing();
}

void ActionSheet::press(int index) {
    if (index >= 0 && index < m_buttons.size()) finish(index);
}

// -- Notices and activity ----------------------------------------------------

namespace {

class NoticeCard : public View {
  public:
    NoticeCard(const QString& text, const Icon& icon) : m_icon(new ImageView(this)), m_label(new Label(this)) {
        setColors(Theme::current().palette().overFilm());
        setBackground(QColor(0x2a, 0x2f, 0x3a, 240));
        setCornerRadius(measure::radiusLarge);
        m_icon->setIcon(icon, ColorRole::Accent);
        m_icon->setVisible(!icon.isNull());
        m_label->setFont(themeFont(15, QFont::Medium));
        m_label->setText(text);
        setAccessibleName(text);
    }
    QSize sizeHint() const override {
        return {m_label->sizeHint().width() + 2 * measure::margin + (m_icon->isHidden() ? 0 : measure::icon + gap), 48};
    }

  protected:
    void layoutChildren() override {
        int left = measure::margin;
        if (!m_icon->isHidden()) {
            m_icon->setGeometry(left, (height() - measure::icon) / 2, measure::icon, measure::icon);
            left += measure::icon + gap;
        }
        m_label->setGeometry(left, 0, width() - left - measure::margin, height());
    }

  private:
    ImageView* m_icon;
    Label* m_label;
};

class NoticeLayer : public OverlayLayer {
  public:
    NoticeLayer(QWidget* window, const QString& text, const Icon& icon)
        : OverlayLayer(window, Level::Notice), m_card(new NoticeCard(text, icon)) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setDimming(0);
        m_card->setParent(this);
    }

  protected:
    void layoutChildren() override {
        const QSize size = m_card->sizeHint().boundedTo(this->size() - QSize(2 * measure::margin, 0));
        m_card->setGeometry((width() - size.width()) / 2, height() - 96 - size.height(), size.width(), size.height());
    }
    void appear(double part) override { m_card->setOpacity(part); }

  private:
    View* m_card;
};

}  // namespace

void showNotice(const QString& text, const Icon& icon, QWidget* in) {
    QWidget* window = OverlayLayer::windowFor(in);
    if (!window) return;
    for (OverlayLayer* layer : OverlayLayer::layersIn(window)) {
        if (layer->level() == OverlayLayer::Level::Notice) layer->close(0);
    }
    auto* layer = new NoticeLayer(window, text, icon);
    layer->open();
    QTimer::singleShot(1800, layer, [layer] { layer->close(300); });
}

class ActivityOverlay::Panel : public StackCard {
  public:
    QPointer<CardLayer> layer;
    ActivityIndicator* indicator = new ActivityIndicator(ActivityIndicator::Size::Large);
    Label* text = nullptr;
    ProgressBar* progress = new ProgressBar;
    Button* cancel = nullptr;
};

ActivityOverlay::ActivityOverlay(const QString& text, QWidget* in) {
    QWidget* window = CardLayer::windowFor(in);
    if (!window) return;
    m_panel = new Panel;
    m_panel->setWidth(220);
    m_panel->add(m_panel->indicator, 0);
    m_panel->indicator->start();
    m_panel->text = addText(m_panel, text, false);
    m_panel->text->setColor(ColorRole::Text);
    m_panel->add(m_panel->progress, 2 * gap);
    m_panel->progress->hide();
    m_panel->layer = new CardLayer(window, OverlayLayer::Level::Activity, m_panel);
    m_panel->layer->setDimming(0.4);
    m_panel->layer->open();
}

ActivityOverlay::~ActivityOverlay() {
    if (m_panel && m_panel->layer) m_panel->layer->close();
}

void ActivityOverlay::setText(const QString& text) {
    if (!m_panel) return;
    m_panel->text->setText(text);
    m_panel->text->setVisible(!text.isEmpty());
    m_panel->layer->setNeedsLayout();
}

void ActivityOverlay::setProgress(double progress) {
    if (!m_panel) return;
    m_panel->progress->setValue(progress);
    if (m_panel->progress->isHidden() != (progress >= 0)) return;
    m_panel->progress->setVisible(progress >= 0);
    progress < 0 ? m_panel->indicator->start() : m_panel->indicator->stop();
    m_panel->layer->setNeedsLayout();
}

void ActivityOverlay::setCancel(const QString& title) {
    if (!m_panel || m_panel->cancel) return;
    m_panel->cancel = new Button(title, ButtonStyle::Raised);
    m_panel->add(m_panel->cancel, 2 * gap);
    connect(m_panel->cancel, &Button::tapped, this, &ActivityOverlay::cancelled);
    m_panel->layer->refused = [this] { emit cancelled(); };
    m_panel->layer->setNeedsLayout();
}
