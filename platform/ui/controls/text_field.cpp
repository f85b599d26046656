#include "platform/ui/controls/text_field.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOptionMenuItem>
#include <QTimer>
#include <QValidator>
#include <algorithm>

#include "platform/foundation/localization.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/screen_keyboard.h"
#include "platform/ui/touch/touch_router.h"

namespace {

constexpr int inset = 12;
constexpr int iconSize = 20;
constexpr int fieldHeight = 36;  // of a search bar

// Sees each change before it is made. A line that was copied whole has brought its end, which nobody would see.
class OneLine : public QValidator {
  public:
    OneLine(std::function<bool(const QString&)> filter, QObject* parent)
        : QValidator(parent), filter_(std::move(filter)) {}
    State validate(QString& text, int& cursor) const override {
        const auto isEnd = [](QChar letter) { return letter == u'\n' || letter == u'\r'; };
        cursor -= int(std::count_if(text.cbegin(), text.cbegin() + cursor, isEnd));
        text.removeIf(isEnd);
        return !filter_ || filter_(text) ? Acceptable : Invalid;
    }

  private:
    std::function<bool(const QString&)> filter_;
};

// Dots that don't shout, and a menu for fingers.
class FieldStyle : public QProxyStyle {
  public:
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                           const QWidget* widget) const override {
        QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        if (type == CT_MenuItem && item && item->menuItemType != QStyleOptionMenuItem::Separator)
            size.setHeight(std::max(size.height(), measure::touch));
        return size;
    }
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override {
        return hint == SH_LineEdit_PasswordCharacter ? 0x2022 : QProxyStyle::styleHint(hint, option, widget, data);
    }
};

// A finger that has opened a menu by staying where it was doesn't choose what has come up under it.
class LiftedFinger : public QObject {
  public:
    LiftedFinger(QMenu* menu, QPoint place) : QObject(menu), place_(place) { menu->installEventFilter(this); }

  protected:
    bool eventFilter(QObject* menu, QEvent* event) override {
        const bool lifts = event->type() == QEvent::MouseButtonRelease;
        if (!lifts && event->type() != QEvent::MouseButtonPress) return false;
        menu->removeEventFilter(this);
        const QPoint way = static_cast<QMouseEvent*>(event)->globalPosition().toPoint() - place_;
        return lifts && way.manhattanLength() < measure::touch / 2;
    }

  private:
    const QPoint place_;
};

}  // namespace

TextField::TextField(QWidget* parent) : View(parent), input_(new QLineEdit(this)) {
    setCornerRadius(measure::radius - 2);
    setBackground(ColorRole::Raised);
    setFocusProxy(input_);
    static FieldStyle* style = new FieldStyle;
    input_->setStyle(style);
    input_->setFrame(false);
    input_->setFont(themeFont(16));
    input_->setAttribute(Qt::WA_MacShowFocusRect, false);
    input_->installEventFilter(this);
    setFilter({});
    updateColors();
    connect(&Theme::current(), &Theme::changed, this, &TextField::updateColors);
    connect(input_, &QLineEdit::textChanged, this, &TextField::updateClearButton);
    connect(input_, &QLineEdit::textEdited, this, &TextField::edited);
    connect(input_, &QLineEdit::returnPressed, this, &TextField::returned);
}

QSize TextField::sizeHint() const {
    return {240, measure::touch};
}

QString TextField::text() const {
    return input_->text();
}

void TextField::setText(const QString& text) {
    input_->setText(text);
}

void TextField::setPlaceholder(const QString& placeholder) {
    input_->setPlaceholderText(placeholder);
    if (input_->accessibleName().isEmpty()) input_->setAccessibleName(placeholder);
}

void TextField::setSecure(bool secure) {
    input_->setEchoMode(secure ? QLineEdit::Password : QLineEdit::Normal);
    setKeyboard(keyboard_);
}

void TextField::setKeyboard(Keyboard keyboard) {
    keyboard_ = keyboard;
    const Qt::InputMethodHints asTyped = Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText;
    Qt::InputMethodHints hints = Qt::ImhNone;
    switch (keyboard) {
        case Keyboard::Text:
            break;
        case Keyboard::Url:
            hints = Qt::ImhUrlCharactersOnly | asTyped;
            break;
        case Keyboard::Number:
            hints = Qt::ImhDigitsOnly;
            break;
        case Keyboard::Name:
            hints = asTyped;
            break;
    }
    // Else those of other languages would make words of a password, which nobody sees.
    if (input_->echoMode() != QLineEdit::Normal) hints |= Qt::ImhHiddenText | Qt::ImhSensitiveData | asTyped;
    input_->setInputMethodHints(hints);
}

void TextField::setAlignment(Qt::Alignment alignment) {
    input_->setAlignment(alignment | Qt::AlignVCenter);
}

void TextField::setLeadingIcon(const Icon& icon) {
    leadingIcon_ = icon;
    setNeedsLayout();
    update();
}

void TextField::setTrailingView(QWidget* view) {
    delete trailing_;
    trailing_ = view;
    if (view) {
        view->setParent(this);
        view->show();
    }
    setNeedsLayout();
}

void TextField::setClearButton(bool clearButton) {
    if (clearButton && !clear_) {
        clear_ = new Button("clear", localized("Clear"), ButtonStyle::Plain, this);
        clear_->setIconSize(iconSize);
        clear_->setColor(ColorRole::Secondary);
        clear_->setFocusPolicy(Qt::NoFocus);
        connect(clear_, &Button::tapped, this, [this] {
            input_->clear();
            input_->setFocus();
            emit edited({});
        });
    }
    clearButton_ = clearButton;
    updateClearButton();
}

void TextField::setSelectsOnBegin(bool selects) {
    selectsOnBegin_ = selects;
}

void TextField::setFilter(std::function<bool(const QString&)> filter) {
    input_->setValidator(new OneLine(std::move(filter), input_));
}

void TextField::beginEditing() {
    input_->setFocus();
}

void TextField::endEditing() {
    input_->clearFocus();
}

bool TextField::isEditing() const {
    return input_->hasFocus();
}

void TextField::selectAll() {
    const int length = int(text().size());
    input_->setSelection(length, -length);  // backwards, so that its beginning is seen
}

void TextField::updateClearButton() {
    if (!clear_) return;
    clear_->setVisible(clearButton_ && isEditing() && !text().isEmpty());
    setNeedsLayout();
}

void TextField::updateColors() {
    const Palette& colors = Theme::paletteOf(this);
    QPalette palette = input_->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    palette.setColor(QPalette::Text, colors.text);
    palette.setColor(QPalette::PlaceholderText, colors.secondary);
    palette.setColor(QPalette::Highlight, colors.accent);
    palette.setColor(QPalette::HighlightedText, colors.background);
    if (palette != input_->palette()) input_->setPalette(palette);
}

void TextField::layoutChildren() {
    int left = inset, right = width() - inset;
    if (!leadingIcon_.isNull()) left += iconSize + 2;
    if (trailing_) {
        const QSize hint = trailing_->sizeHint();
        right -= hint.width();
        trailing_->setGeometry(right, (height() - hint.height()) / 2, hint.width(), hint.height());
        right -= inset / 2;
    }
    if (clear_ && !clear_->isHidden()) {
        right = width() - measure::touch;
        clear_->setGeometry(right, (height() - measure::touch) / 2, measure::touch, measure::touch);
    }
    input_->setGeometry(left, 0, std::max(0, right - left), height());
}

void TextField::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    const QRectF icon(inset - 2, (height() - iconSize) / 2.0, iconSize, iconSize);
    leadingIcon_.paint(painter, icon, ThemeColor(ColorRole::Secondary).in(this));
    if (!isEditing()) return;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(this), 1.5));
    painter.drawRoundedRect(QRectF(rect()).adjusted(1, 1, -1, -1), cornerRadius() - 1, cornerRadius() - 1);
}

bool TextField::beginByFinger() {
    const bool selects = std::exchange(isBeginning_, false) || (selectsOnBegin_ && !isEditing());
    beginEditing();
    if (selects) selectAll();
    return selects;
}

// A mouse talks to the input itself, a finger to us.
void TextField::touchesBegan(const TouchEvent& event) {
    constexpr int longPress = 500;
    const QPoint place = event.touches.first().position.toPoint();
    held_.after(longPress, "menu", [this, place] {
        beginByFinger();
        new LiftedFinger(showMenu(place), place);
        TouchRouter::instance().letGo(this);  // only the menu hears that it leaves
    });
}

void TextField::touchesMoved(const TouchEvent& event) {
    if (event.touches.first().tapCount == 0) held_.cancelAll();
}

void TextField::touchesEnded(const TouchEvent& event) {
    const Touch& finger = event.touches.first();
    const bool isTap = held_.isPending("menu") && finger.tapCount > 0;
    held_.cancelAll();
    if (!isTap) return;
    if (!beginByFinger()) input_->setCursorPosition(input_->cursorPositionAt(finger.in(input_).toPoint()));
    QGuiApplication::inputMethod()->show();  // somebody may have sent the keys away
    ScreenKeyboard::show();
}

void TextField::touchesCancelled(const TouchEvent&) {
    held_.cancelAll();
}

QMenu* TextField::showMenu(QPoint place) {
    QMenu* menu = input_->createStandardContextMenu();
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->setStyle(input_->style());
    menu->setFont(input_->font());
    menu->popup(place);
    return menu;
}

// The input has already said that it was pressed, and Qt hands it on all the same.
void TextField::keyPressEvent(QKeyEvent* event) {
    event->setAccepted(event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter);
}

void TextField::changeEvent(QEvent* event) {
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::ParentChange) updateColors();
    View::changeEvent(event);
}

bool TextField::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Tab || key == Qt::Key_Backtab) TouchRouter::instance().setUsesKeyboard(true);
        isBeginning_ = false;
        // From what was selected backwards, Qt would go to the second letter.
        const bool leaves = static_cast<QKeyEvent*>(event)->matches(QKeySequence::MoveToNextChar);
        if (leaves && selectsOnBegin_ && input_->hasSelectedText()) {
            input_->setCursorPosition(input_->selectionEnd());
            return true;
        }
    } else if (event->type() == QEvent::InputMethod) {
        const auto* keys = static_cast<QInputMethodEvent*>(event);  // on the screen
        if (!keys->commitString().isEmpty() || !keys->preeditString().isEmpty()) isBeginning_ = false;
    } else if (event->type() == QEvent::ContextMenu) {
        if (std::exchange(isBeginning_, false)) selectAll();
        showMenu(static_cast<QContextMenuEvent*>(event)->globalPos());
        return true;
    } else if (event->type() == QEvent::MouseButtonRelease && std::exchange(isBeginning_, false)) {
        input_->event(event);  // first, or what is selected would count as copied
        const bool isClick = static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton && !input_->hasSelectedText();
        if (isClick) selectAll();
        return true;
    } else if (event->type() == QEvent::FocusIn) {
        const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
        // The click that brings the window back doesn't place the cursor either, while everything is selected.
        const bool isWhole = reason == Qt::ActiveWindowFocusReason && input_->selectedText() == text();
        isBeginning_ = selectsOnBegin_ && (reason == Qt::MouseFocusReason || isWhole);
        ScreenKeyboard::show();
        updateClearButton();
        update();
        emit began();
    } else if (event->type() == QEvent::FocusOut) {
        // Its own menu isn't the end.
        if (static_cast<QFocusEvent*>(event)->reason() == Qt::PopupFocusReason) return false;
        ScreenKeyboard::hide();
        QTimer::singleShot(0, this, &TextField::updateClearButton);
        update();
        emit ended();
    }
    return View::eventFilter(object, event);
}

SearchBar::SearchBar(QWidget* parent)
    : View(parent), field_(new TextField(this)), cancel_(new Button(localized("Cancel"), ButtonStyle::Bar, this)) {
    field_->setLeadingIcon("search");
    field_->setClearButton(true);
    field_->setKeyboard(Keyboard::Name);
    setPlaceholder(localized("Search"));
    cancel_->setFocusPolicy(Qt::NoFocus);
    cancel_->hide();
    connect(field_, &TextField::began, this, [this] {
        updateCancel();
        emit began();
    });
    connect(field_, &TextField::ended, this, [this] {
        // The finger that ends it may be on its way to "Cancel".
        QTimer::singleShot(0, this, &SearchBar::updateCancel);
        emit ended();
    });
    connect(field_, &TextField::edited, this, &SearchBar::edited);
    connect(field_, &TextField::returned, this, [this] { emit searched(text()); });
    connect(cancel_, &Button::released, this, [this] { QTimer::singleShot(0, this, &SearchBar::updateCancel); });
    connect(cancel_, &Button::tapped, this, [this] {
        field_->endEditing();
        setText({});
        emit cancelled();
    });
}

void SearchBar::setText(const QString& text) {
    field_->setText(text);
    updateCancel();
}

void SearchBar::setPlaceholder(const QString& placeholder) {
    field_->setPlaceholder(placeholder);
}

QSize SearchBar::sizeHint() const {
    return {320, measure::touch};
}

void SearchBar::updateCancel() {
    cancel_->setVisible(field_->isEditing() || !text().isEmpty() || cancel_->isPressed());
    setNeedsLayout();
}

void SearchBar::layoutChildren() {
    int right = width();
    if (!cancel_->isHidden()) {
        const int cancelWidth = cancel_->sizeHint().width();
        right -= cancelWidth - 8;
        cancel_->setGeometry(right, 0, cancelWidth, height());
    }
    field_->setGeometry(0, (height() - fieldHeight) / 2, right, fieldHeight);
}

void SearchBar::touchesEnded(const TouchEvent& event) {
    if (event.touches.first().tapCount > 0) field_->beginEditing();
}
