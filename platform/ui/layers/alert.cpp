/*
 * Builds the cards that appear above a window: alerts, action sheets, short notices and the
 * activity display. The cards with buttons or progress are Stacks, which measure and place their
 * children in one walk and are put into a CardLayer; a notice has a simpler layer of its own.
 * Alerts and sheets close their layer first, then report the answer, then delete themselves with
 * deleteLater(). Their pointers to panel and layer are tested before use, because the layer can go
 * before its owner does.
 */
#include "platform/ui/layers/alert.h"

#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/card_layer.h"
#include "platform/ui/touch/scroll_view.h"

namespace {

constexpr int card_padding = 20;
constexpr int gap = 8;
constexpr int alertWidth = 320;

// Children one below another, each as high as it wants to be.
class Stack : public View {
  public:
    Stack() {
        QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        // Without this in the policy, a Qt layout wouldn't ask for heightForWidth().
        policy.setHeightForWidth(true);
        setSizePolicy(policy);
    }

    void add(QWidget* view, int spaceBefore) {
        view->setParent(this);
        // setParent() hides a widget, so it has to be shown again. Whoever wants a child hidden
        // must hide it after add().
        view->show();
        items_.append({view, spaceBefore});
        updateGeometry();
    }
    // A stack within this one, which is cut short and scrolls where the window is too low for everything.
    Stack* addScrolling() {
        auto* stack = new Stack;
        scrolling_ = new ScrollView;
        scrolling_->setContent(stack);
        scrolling_->setFocusPolicy(Qt::NoFocus);
        add(scrolling_, gap);
        return stack;
    }

    void setPadding(int all) { padding_ = all; }
    void setWidth(int width) { width_ = width; }

    QSize sizeHint() const override { return {width_, heightForWidth(width_)}; }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override {
        // The same walk as in layoutChildren(), only without placing anything, so the measured
        // height and the real positions can't drift apart.
        return walk(width, 0, [](QWidget*, const QRect&) {});
    }

  protected:
    void layoutChildren() override {
        // What the window doesn't grant is taken from the scrolling part alone. If the card wants
        // 500 and gets 400, a scrolling part of 300 shrinks to 200 and the others keep their
        // height.
        const int lacking = std::max(0, heightForWidth(width()) - height());
        walk(width(), lacking, [](QWidget* view, const QRect& place) { view->setGeometry(place); });
        if (!scrolling_) return;
        scrolling_->setScrollEnabled(lacking > 0);
        scrolling_->setNeedsLayout();
    }

  private:
    struct Item {
        // A child deleted elsewhere becomes null here and is skipped by walk().
        QPointer<QWidget> view;
        int spaceBefore;
    };

    int heightOf(const QWidget* view, int width, int lacking) const {
        // Asks the content and not the ScrollView, since the card should be as high as the whole
        // content where there is room.
        if (view == scrolling_) return std::max(0, scrolling_->content()->heightForWidth(width) - lacking);
        const int height = view->hasHeightForWidth() ? view->heightForWidth(width) : view->sizeHint().height();
        // A plain QWidget without a layout has a size hint of -1; it keeps the height it was
        // given.
        return height > 0 ? height : view->height();
    }

    template <class Use>
    int walk(int width, int lacking, Use use) const {
        const int inner = width - 2 * padding_;
        int top = padding_;
        bool first = true;
        for (const Item& item : items_) {
            // isHidden() and not !isVisible(): the card is measured before its window shows it,
            // when no child is visible yet.
            if (!item.view || item.view->isHidden()) continue;
            // Only between visible children. With an empty title the message starts right at the
            // padding.
            if (!first) top += item.spaceBefore;
            first = false;
            const int height = heightOf(item.view, inner, lacking);
            use(item.view, QRect(padding_, top, inner, height));
            top += height;
        }
        return top + padding_;
    }

    QList<Item> items_;
    ScrollView* scrolling_ = nullptr;
    int padding_ = 0;
    int width_ = alertWidth;
};

class StackCard : public Stack {
  public:
    StackCard() {
        setBackground(ColorRole::Pane);
        setBorder(ColorRole::Line);
        setCornerRadius(measure::radiusLarge);
        setPadding(card_padding);
    }
};

// Buttons side by side while their titles fit, else one below another.
class ButtonRow : public View {
  public:
    QList<Button*> buttons;

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override {
        // The same test as in layoutChildren(), or the buttons would be placed into a height meant
        // for the other arrangement. Three buttons take three touch heights and two gaps.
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
            // Every button gets the same width, so the widest title decides. In a row 280 wide two
            // buttons have (280 - 8) / 2 = 136 each; one that wants 140 puts them one below
            // another.
            if (button->sizeHint().width() > (width - (count - 1) * gap) / std::max(1, count)) return false;
        }
        return true;
    }
};

Label* addText(Stack* card, const QString& text, bool title) {
    auto* label = new Label(text, title ? TextStyle::Title : TextStyle::Detail);
    if (!title) label->setFont(themeFont(15));
    label->setLines(0);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    card->add(label, gap);
    // After add(), which shows whatever it is given. Hidden, an empty text takes neither height
    // nor gap.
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
    // Indices into row->buttons. Unless told otherwise the first button is the way out, and -1
    // means that none is dangerous.
    int cancelButton = 0, dangerButton = -1;
    bool hasChoices = false;  // besides the buttons
    QPointer<CardLayer> layer;

    // Only the newest of several is seen; the others wait beneath it.
    static void updateStack(QWidget* window) {
        bool covered = false;
        const QList<OverlayLayer*> layers = OverlayLayer::layersIn(window);
        for (auto it = layers.rbegin(); it != layers.rend(); ++it) {
            auto* layer = qobject_cast<CardLayer*>(*it);
            // A closing alert no longer counts, so the one beneath it reappears while the upper
            // one is still fading.
            if (!layer || layer->level() != OverlayLayer::Level::Alert || layer->isClosing()) continue;
            layer->card()->setVisible(!covered);
            covered = true;
        }
    }
};

Alert::Alert(const QString& title, const QString& message, const QStringList& buttons) : panel_(new Panel) {
    Stack* texts = panel_->addScrolling();
    panel_->title = addText(texts, title, true);
    panel_->message = addText(texts, message, false);
    for (int i = 0; i < buttons.size(); ++i) {
        auto* button = new Button(buttons[i], ButtonStyle::Raised, panel_->row);
        // The index is what answered() reports, so it follows the order of the given titles.
        connect(button, &Button::tapped, this, [this, i] { press(i); });
        panel_->row->buttons.append(button);
    }
}

Alert::~Alert() {
    // Once shown, the panel goes with its layer; it is deleted here only if it never got one.
    if (panel_ && panel_->layer) {
        panel_->layer->close();
    } else {
        delete panel_;
    }
}

QString Alert::title() const {
    return panel_ ? panel_->title->text() : QString();
}

QString Alert::message() const {
    return panel_ ? panel_->message->text() : QString();
}

QStringList Alert::buttons() const {
    QStringList titles;
    if (panel_) {
        for (Button* button : panel_->row->buttons) titles.append(button->title());
    }
    return titles;
}

void Alert::setCancelButton(int index) {
    if (panel_) panel_->cancelButton = index;
}

void Alert::setDangerButton(int index) {
    if (panel_) panel_->dangerButton = index;
}

void Alert::setContent(QWidget* content) {
    if (!panel_) return;
    panel_->add(content, 2 * gap);
    // With something to choose in the card, a single cancel button is no longer the expected
    // answer, and show() doesn't make it stand out.
    panel_->hasChoices = true;
}

TextField* Alert::addField(const QString& placeholder, bool secure) {
    if (!panel_) return nullptr;
    auto* field = new TextField;
    field->setPlaceholder(placeholder);
    field->setSecure(secure);
    field->setKeyboard(Keyboard::Name);
    panel_->add(field, panel_->fields.isEmpty() ? 2 * gap : gap);
    // The order of adding is the order in which Return walks through the fields. show() makes
    // those connections, so fields have to be added before it.
    panel_->fields.append(field);
    return field;
}

QString Alert::fieldText(int index) const {
    return panel_ && index < panel_->fields.size() ? panel_->fields[index]->text() : QString();
}

void Alert::show(QWidget* in) {
    QWidget* window = CardLayer::windowFor(in);
    // An alert is shown once; a second call does nothing.
    if (!panel_ || panel_->layer) return;
    if (!window) {
        qWarning("Nowhere to show an alert: %s", qPrintable(message()));
        deleteLater();
        return;
    }
    const QList<Button*>& buttons = panel_->row->buttons;
    if (!buttons.isEmpty()) {
        // What one probably came for stands out: the last button that isn't the way out.
        for (int i = buttons.size() - 1; i >= 0; --i) {
            // Of "Cancel" and "Delete" with cancel at 0, "Delete" is picked. A lone "OK" at 0 is
            // picked too, since there is nothing else to press, unless the card has content to
            // choose from.
            if (i == panel_->cancelButton && (buttons.size() > 1 || panel_->hasChoices)) continue;
            buttons[i]->setStyle(i == panel_->dangerButton ? ButtonStyle::Danger : ButtonStyle::Filled);
            break;
        }
        panel_->add(panel_->row, card_padding);
    } else {
        delete panel_->row;
        // Without buttons the row isn't laid out, but press() and buttons() still read it, so an
        // empty, hidden one stays with the panel.
        panel_->row = new ButtonRow;
        panel_->row->setParent(panel_);
        panel_->row->hide();
    }
    auto* layer = new CardLayer(window, OverlayLayer::Level::Alert, panel_);
    panel_->layer = layer;
    layer->refused = [this] {
        // press() ignores an index without a button. An alert with no buttons, or with cancel at
        // -1, therefore can't be refused, only dismissed.
        if (panel_) press(panel_->cancelButton);
    };
    layer->confirmed = [this] {
        if (!panel_) return;
        // With "Cancel", "Save" and cancel at 0 this chooses 1; with "Save", "Cancel" and cancel
        // at 1 it falls back to 0, and so does a lone "OK".
        const int last = int(panel_->row->buttons.size()) - 1, chosen = last == panel_->cancelButton ? 0 : last;
        // The Return key must not set off something dangerous: that button has to be tapped.
        if (chosen != panel_->dangerButton) press(chosen);
    };
    // If the layer goes by itself, for instance with its window, the alert goes too.
    connect(layer, &QObject::destroyed, this, &QObject::deleteLater);
    layer->open();
    Panel::updateStack(window);
    const QList<TextField*>& fields = panel_->fields;
    if (fields.isEmpty()) return;
    fields.first()->beginEditing();
    for (int i = 1; i < fields.size(); ++i) {
        connect(fields[i - 1], &TextField::returned, fields[i], &TextField::beginEditing);
    }
    // Return in the last field confirms, under the same rules as above.
    connect(fields.last(), &TextField::returned, layer, [layer] { layer->confirmed(); });
}

void Alert::dismiss() {
    if (!isVisible()) {
        // Never shown, it has no layer whose end could delete it. One that is closing already is
        // left alone.
        if (panel_ && !panel_->layer) deleteLater();
        return;
    }
    QWidget* window = panel_->window();
    panel_->layer->close();
    Panel::updateStack(window);
    // No answered() here: whoever listens to it learns only of pressed buttons.
    emit closed();
    deleteLater();
}

bool Alert::isVisible() const {
    return panel_ && panel_->layer && !panel_->layer->isClosing();
}

void Alert::press(int index) {
    if (!isVisible() || index < 0 || index >= panel_->row->buttons.size()) return;
    QWidget* window = panel_->window();
    // Closed before the answer goes out, so a second tap fails at isVisible(), and an alert opened
    // by the listener isn't hidden beneath this one.
    panel_->layer->close();
    Panel::updateStack(window);
    // The listener may delete the alert, after which no member may be touched.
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
    : panel_(new Panel), buttons_(buttons), cancelIndex_(cancelIndex) {
    panel_->setPadding(gap);
    panel_->setWidth(300);
    if (!title.isEmpty()) {
        Label* label = addText(panel_, title, false);
        label->setTextStyle(TextStyle::Detail);
    }
    Stack* choices = panel_->addScrolling();
    for (int i = 0; i < buttons.size(); ++i) {
        auto* button = new Button(buttons[i], i == cancelIndex ? ButtonStyle::Raised : ButtonStyle::Plain);
        button->setFont(themeFont(16, QFont::Medium));
        if (i == dangerIndex) button->setColor(ColorRole::Warning);
        connect(button, &Button::tapped, this, [this, i] { press(i); });
        // The cancel button stands below the scrolling choices, wherever it is in the list, and
        // keeps its index. Of "Cancel", "Copy", "Delete" with cancel at 0, "Copy" comes first and
        // still reports 1. With a cancelIndex of -1 all are choices.
        if (i == cancelIndex) {
            panel_->cancel = button;
        } else {
            choices->add(button, 0);
        }
    }
    if (panel_->cancel) panel_->add(panel_->cancel, gap);
}

ActionSheet::~ActionSheet() {
    if (panel_ && panel_->layer) {
        panel_->layer->close();
    } else {
        delete panel_;
    }
}

void ActionSheet::show(QWidget* from, const QRect& rect) {
    QWidget* window = CardLayer::windowFor(from);
    if (!window || !panel_ || panel_->layer) return;
    auto* layer = new CardLayer(window, OverlayLayer::Level::Alert, panel_);
    panel_->layer = layer;
    // Points at the view it came from, if there is one. A whole window is no place to point at, so
    // the sheet goes to the bottom.
    if (from && !from->isWindow()) {
        layer->setAnchor(from, rect, Arrow::Any);
        if (window->width() >= measure::narrow) layer->setDimming(0.2);
        // A tap beside it says the same, where there is a beside.
        if (panel_->cancel && window->width() >= measure::narrow) panel_->cancel->hide();
    } else {
        layer->setAtBottom();
    }
    layer->setClosesOutside(true);
    // Counts as the cancel button, even where that one is hidden. Without one the index is
    // negative, and the sheet closes without chosen().
    layer->refused = [this] { finish(cancelIndex_); };
    connect(layer, &QObject::destroyed, this, &QObject::deleteLater);
    layer->open();
}

// Every way out ends here, and isVisible() lets only the first through. A negative index closes
// without reporting a choice.
void ActionSheet::finish(int index) {
    if (!isVisible()) return;
    panel_->layer->close();
    const QPointer<ActionSheet> alive = this;
    if (index >= 0) emit chosen(index);
    if (alive) deleteLater();
}

void ActionSheet::dismiss() {
    finish(-1);
}

bool ActionSheet::isVisible() const {
    return panel_ && panel_->layer && !panel_->layer->isClosing();
}

void ActionSheet::press(int index) {
    if (index >= 0 && index < buttons_.size()) finish(index);
}

// -- Notices and activity ----------------------------------------------------

namespace {

class NoticeCard : public View {
  public:
    NoticeCard(const QString& text, const Icon& icon) : icon_(new ImageView(this)), label_(new Label(this)) {
        setColors(Theme::current().palette().overFilm());
        setBackground(QColor(0x2a, 0x2f, 0x3a));  // opaque, since it may lie over a subtitle
        setCornerRadius(measure::radiusLarge);
        icon_->setIcon(icon, ColorRole::Accent);
        icon_->setVisible(!icon.isNull());
        label_->setFont(themeFont(15, QFont::Medium));
        label_->setText(text);
        label_->setLines(0);
        setAccessibleName(text);
    }
    QSize sizeHint() const override { return {label_->sizeHint().width() + besideText(), 48}; }
    int heightForWidth(int width) const override {
        // The 24 are space above and below the text together. A text 20 high stays at the least
        // height of 48, one of 40 gives 64.
        return std::max(48, label_->heightForWidth(width - besideText()) + 24);
    }

  protected:
    void layoutChildren() override {
        int left = measure::margin;
        if (!icon_->isHidden()) {
            icon_->setGeometry(left, (height() - measure::icon) / 2, measure::icon, measure::icon);
            left += measure::icon + gap;
        }
        label_->setGeometry(left, 0, width() - left - measure::margin, height());
    }

  private:
    // Has to match the places in layoutChildren(): a margin on either side, and the icon with its
    // gap if there is one. Otherwise the text would be measured for another width than it gets.
    int besideText() const { return 2 * measure::margin + (icon_->isHidden() ? 0 : measure::icon + gap); }

    ImageView* icon_;
    Label* label_;
};

class NoticeLayer : public OverlayLayer {
  public:
    NoticeLayer(QWidget* window, const QString& text, const Icon& icon, int covered)
        : OverlayLayer(window, Level::Notice),
          card_(new NoticeCard(text, icon)),
          below_(std::max(usuallyBelow, covered + gap)) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setDimming(0);
        card_->setParent(this);
    }

  protected:
    void layoutChildren() override {
        QSize size = card_->sizeHint().boundedTo(this->size() - QSize(2 * measure::margin, 0));
        // Only after the width is limited, since a narrower text wraps into more lines.
        size.setHeight(card_->heightForWidth(size.width()));
        card_->setGeometry((width() - size.width()) / 2, height() - below_ - size.height(), size.width(),
                           size.height());
    }
    void appear(double part) override { card_->setOpacity(part); }

  private:
    static constexpr int usuallyBelow = 132;  // a phone's menu, and the buttons of edit mode above it
    View* card_;
    const int below_;
};

}  // namespace

void showNotice(const QString& text, const Icon& icon, QWidget* in, int covered) {
    QWidget* window = OverlayLayer::windowFor(in);
    if (!window) return;
    for (OverlayLayer* layer : OverlayLayer::layersIn(window)) {
        // One notice at a time: an older one makes way at once, without fading.
        if (layer->level() == OverlayLayer::Level::Notice) layer->close(0);
    }
    auto* layer = new NoticeLayer(window, text, icon, covered);
    layer->open();
    // The layer is the timer's context, so nothing is called if it is gone before the time is up.
    // Several lines get longer to be read.
    QTimer::singleShot(text.contains('\n') ? 4000 : 1800, layer, [layer] { layer->close(300); });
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
    // Without a window there is no panel, and the setters return without doing anything.
    if (!window) return;
    panel_ = new Panel;
    panel_->setWidth(220);
    panel_->add(panel_->indicator, 0);
    panel_->indicator->start();
    panel_->text = addText(panel_, text, false);
    panel_->text->setColor(ColorRole::Text);
    panel_->add(panel_->progress, 2 * gap);
    panel_->progress->hide();
    panel_->layer = new CardLayer(window, OverlayLayer::Level::Activity, panel_);
    panel_->layer->setDimming(0.4);
    panel_->layer->open();
}

ActivityOverlay::~ActivityOverlay() {
    // The display lasts as long as this object; destroying it is what ends it.
    if (panel_ && panel_->layer) panel_->layer->close();
}

void ActivityOverlay::setText(const QString& text) {
    if (!panel_) return;
    panel_->text->setText(text);
    panel_->text->setVisible(!text.isEmpty());
    panel_->layer->setNeedsLayout();
}

void ActivityOverlay::setProgress(double progress) {
    if (!panel_) return;
    panel_->progress->setValue(progress);
    // Goes on only when bar and spinner have to change places. Hidden with 0.3 shows the bar,
    // visible with 0.5 only takes the new value, and visible with -1 returns to the spinner.
    if (panel_->progress->isHidden() != (progress >= 0)) return;
    panel_->progress->setVisible(progress >= 0);
    progress < 0 ? panel_->indicator->start() : panel_->indicator->stop();
    panel_->layer->setNeedsLayout();
}

void ActivityOverlay::setCancel(const QString& title) {
    // Only the first title counts.
    if (!panel_ || panel_->cancel) return;
    panel_->cancel = new Button(title, ButtonStyle::Raised);
    panel_->add(panel_->cancel, 2 * gap);
    connect(panel_->cancel, &Button::tapped, this, &ActivityOverlay::cancelled);
    // Refusing the card says the same as the button. Neither closes anything: the owner hears
    // cancelled() and decides when to destroy the overlay.
    panel_->layer->refused = [this] { emit cancelled(); };
    panel_->layer->setNeedsLayout();
}
