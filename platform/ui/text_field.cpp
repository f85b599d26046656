#include "platform/ui/text_field.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QProxyStyle>
#include <QTimer>
#include <QValidator>

#include "platform/foundation/localization.h"
#include "platform/ui/label.h"
#include "platform/ui/touch_router.h"

namespace {

constexpr int padding = 12;
constexpr int iconSize = 20;
constexpr int fieldHeight = 36;  // of a search bar

class FilterValidator : public QValidator {
  public:
    FilterValidator(std::function<bool(const QString&)> filter, QObject* parent)
        : QValidator(parent), m_filter(std::move(filter)) {}
    State validate(QString& text, int&) const override { return m_filter(text) ? Acceptable : Invalid; }

  private:
    std::function<bool(const QString&)> m_filter;
};

// Dots that don't shout.
class FieldStyle : public QProxyStyle {
  public:
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override {
        return hint == SH_LineEdit_PasswordCharacter ? 0x2022 : QProxyStyle::styleHint(hint, option, widget, data);
    }
};

}  // namespace

TextField::TextField(QWidget* parent) : View(parent), m_input(new QLineEdit(this)) {
    setCornerRadius(measure::radius - 2);
    setBackground(ColorRole::Raised);
    setFocusProxy(m_input);
    static FieldStyle* style = new FieldStyle;
    m_input->setStyle(style);
    m_input->setFrame(false);
    m_input->setFont(themeFont(16));
    m_input->setAttribute(Qt::WA_MacShowFocusRect, false);
    m_input->installEventFilter(this);
    updateColors();
    connect(&Theme::current(), &Theme::changed, this, &TextField::updateColors);
    connect(m_input, &QLineEdit::textChanged, this, &TextField::updateClearButton);
    connect(m_input, &QLineEdit::textEdited, this, &TextField::edited);
    connect(m_input, &QLineEdit::returnPressed, this, &TextField::returned);
}

QSize TextField::sizeHint() const {
    return {240, measure::touch};
}

QString TextField::text() const {
    return m_input->text();
}

void TextField::setText(const QString& text) {
    m_input->setText(text);
}

void TextField::setPlaceholder(const QString& placeholder) {
    m_input->setPlaceholderText(placeholder);
    if (m_input->accessibleName().isEmpty()) m_input->setAccessibleName(placeholder);
}

void TextField::setSecure(bool secure) {
    m_input->setEchoMode(secure ? QLineEdit::Password : QLineEdit::Normal);
}

void TextField::setKeyboard(Keyboard keyboard) {
    switch (keyboard) {
        case Keyboard::Text:
            m_input->setInputMethodHints(Qt::ImhNone);
            break;
        case Keyboard::Url:
            m_input->setInputMethodHints(Qt::ImhUrlCharactersOnly | Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
            break;
        case Keyboard::Number:
            m_input->setInputMethodHints(Qt::ImhDigitsOnly);
            break;
        case Keyboard::Name:
            m_input->setInputMethodHints(Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
            break;
    }
}

void TextField::setAlignment(Qt::Alignment alignment) {
    m_input->setAlignment(alignment | Qt::AlignVCenter);
}

void TextField::setLeadingIcon(const Icon& icon) {
    m_leadingIcon = icon;
    setNeedsLayout();
    update();
}

void TextField::setTrailingView(QWidget* view) {
    delete m_trailing;
    m_trailing = view;
    if (view) {
        view->setParent(this);
        view->show();
    }
    setNeedsLayout();
}

void TextField::setClearButton(bool clearButton) {
    if (clearButton && !m_clear) {
        m_clear = new Button("clear", localized("Clear"), ButtonStyle::Plain, this);
        m_clear->setIconSize(iconSize);
        m_clear->setColor(ColorRole::Secondary);
        m_clear->setFocusPolicy(Qt::NoFocus);
        connect(m_clear, &Button::tapped, this, [this] {
            m_input->clear();
            m_input->setFocus();
            emit edited({});
        });
    }
    m_clearButton = clearButton;
    updateClearButton();
}

void TextField::setClearsOnBegin(bool clears) {
    m_clearsOnBegin = clears;
}

void TextField::setFilter(std::function<bool(const QString&)> filter) {
    m_input->setValidator(filter ? new FilterValidator(std::move(filter), m_input) : nullptr);
}

void TextField::beginEditing() {
    m_input->setFocus();
}

void TextField::endEditing() {
    m_input->clearFocus();
}

bool TextField::isEditing() const {
    return m_input->hasFocus();
}

void TextField::selectAll() {
    m_input->selectAll();
}

void TextField::updateClearButton() {
    if (!m_clear) return;
    m_clear->setVisible(m_clearButton && isEditing() && !text().isEmpty());
    setNeedsLayout();
}

void TextField::updateColors() {
    const Palette& colors = Theme::paletteOf(this);
    QPalette palette = m_input->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    palette.setColor(QPalette::Text, colors.text);
    palette.setColor(QPalette::PlaceholderText, colors.secondary);
    palette.setColor(QPalette::Highlight, colors.accent);
    palette.setColor(QPalette::HighlightedText, colors.background);
    if (palette != m_input->palette()) m_input->setPalette(palette);
}

void TextField::layoutChildren() {
    int left = padding, right = width() - padding;
    if (!m_leadingIcon.isNull()) left += iconSize + 2;
    if (m_trailing) {
        const QSize hint = m_trailing->sizeHint();
        right -= hint.width();
        m_trailing->setGeometry(right, (height() - hint.height()) / 2, hint.width(), hint.height());
        right -= padding / 2;
    }
    if (m_clear && !m_clear->isHidden()) {
        right = width() - measure::touch;
        m_clear->setGeometry(right, (height() - measure::touch) / 2, measure::touch, measure::touch);
    }
    m_input->setGeometry(left, 0, std::max(0, right - left), height());
}

void TextField::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    const QRectF icon(padding - 2, (height() - iconSize) / 2.0, iconSize, iconSize);
    m_leadingIcon.paint(painter, icon, ThemeColor(ColorRole::Secondary).in(this));
    if (!isEditing()) return;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(this), 1.5));
    painter.drawRoundedRect(QRectF(rect()).adjusted(1, 1, -1, -1), cornerRadius() - 1, cornerRadius() - 1);
}

void TextField::touchesEnded(const TouchEvent& event) {
    if (event.touches.first().tapCount > 0) beginEditing();  // beside the text, on the icon
}

void TextField::changeEvent(QEvent* event) {
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::ParentChange) updateColors();
    View::changeEvent(event);
}

bool TextField::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Tab || key == Qt::Key_Backtab) TouchRouter::instance().setUsesKeyboard(true);
    } else if (event->type() == QEvent::FocusIn) {
        if (m_clearsOnBegin) m_input->clear();
        updateClearButton();
        update();
        emit began();
    } else if (event->type() == QEvent::FocusOut) {
        // Its own menu isn't the end.
        if (static_cast<QFocusEvent*>(event)->reason() == Qt::PopupFocusReason) return false;
        QTimer::singleShot(0, this, &TextField::updateClearButton);
        update();
        emit ended();
    }
    return View::eventFilter(object, event);
}

SearchBar::SearchBar(QWidget* parent)
    : View(parent), m_field(new TextField(this)), m_cancel(new Button(localized("Cancel"), ButtonStyle::Bar, this)) {
    m_field->setLeadingIcon("search");
    m_field->setClearButton(true);
    m_field->setKeyboard(Keyboard::Name);
    setPlaceholder(localized("Search"));
    m_cancel->setFocusPolicy(Qt::NoFocus);
    m_cancel->hide();
    connect(m_field, &TextField::began, this, [this] {
        updateCancel();
        emit began();
    });
    connect(m_field, &TextField::ended, this, [this] {
        // The finger that ends it may be on its way to "Cancel".
        QTimer::singleShot(0, this, &SearchBar::updateCancel);
        emit ended();
    });
    connect(m_field, &TextField::edited, this, &SearchBar::edited);
    connect(m_field, &TextField::returned, this, [this] { emit searched(text()); });
    connect(m_cancel, &Button::released, this, [this] { QTimer::singleShot(0, this, &SearchBar::updateCancel); });
    connect(m_cancel, &Button::tapped, this, [this] {
        m_field->setText({});
        m_field->endEditing();
        emit cancelled();
    });
}

void SearchBar::setText(const QString& text) {
    m_field->setText(text);
    updateCancel();
}

void SearchBar::setPlaceholder(const QString& placeholder) {
    m_field->setPlaceholder(placeholder);
}

QSize SearchBar::sizeHint() const {
    return {320, measure::touch};
}

void SearchBar::updateCancel() {
    m_cancel->setVisible(m_field->isEditing() || !text().isEmpty() || m_cancel->isPressed());
    setNeedsLayout();
}

void SearchBar::layoutChildren() {
    int right = width();
    if (!m_cancel->isHidden()) {
        const int cancelWidth = m_cancel->sizeHint().width();
        right -= cancelWidth - 8;
        m_cancel->setGeometry(right, 0, cancelWidth, height());
    }
    m_field->setGeometry(0, (height() - fieldHeight) / 2, right, fieldHeight);
}

void SearchBar::touchesEnded(const TouchEvent& event) {
    if (event.touches.first().tapCount > 0) m_field->beginEditing();
}
