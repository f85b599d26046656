#pragma once

#include <functional>

#include "platform/ui/controls/button.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/view.h"

class QLineEdit;
class QMenu;

enum class Keyboard { Text, Url, Number, Name };  // Name: no capitals and no corrections forced upon the user

// One line of text to type.
class TextField : public View {
    Q_OBJECT
  public:
    explicit TextField(QWidget* parent = nullptr);

    QString text() const;
    void setText(const QString& text);  // doesn't emit edited()
    void setPlaceholder(const QString& placeholder);
    void setSecure(bool secure);
    void setKeyboard(Keyboard keyboard);
    void setAlignment(Qt::Alignment alignment);
    void setLeadingIcon(const Icon& icon);
    void setTrailingView(QWidget* view);  // owned by the field; a unit, a button...
    void setClearButton(bool clearButton);
    // For a text that is replaced more often than changed: the first tap selects it all, the next one places the
    // cursor.
    void setSelectsOnBegin(bool selects);
    // Decides about each change, typed or pasted, before it is made: false keeps the old text.
    void setFilter(std::function<bool(const QString& text)> filter);

    void beginEditing();  // takes the keyboard
    void endEditing();
    bool isEditing() const;
    void selectAll();
    QLineEdit* input() const { return input_; }

    QSize sizeHint() const override;

  signals:
    void began();
    void edited(const QString& text);  // every change by the user
    void returned();                   // the Return key
    void ended();

  protected:
    void layoutChildren() override;
    void paintEvent(QPaintEvent* event) override;
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    bool beginByFinger();  // whether everything is selected now
    void updateColors();
    void updateClearButton();
    QMenu* showMenu(QPoint place);  // on the desktop

    QLineEdit* input_;
    Icon leadingIcon_;
    QPointer<QWidget> trailing_;
    Button* clear_ = nullptr;
    Keyboard keyboard_ = Keyboard::Text;
    bool clearButton_ = false;
    bool selectsOnBegin_ = false;
    bool isBeginning_ = false;  // the next click selects everything
    DelayedCalls held_;         // by a finger
};

// A field for what to look for. "Cancel" appears beside it while it is in use.
class SearchBar : public View {
    Q_OBJECT
  public:
    explicit SearchBar(QWidget* parent = nullptr);

    QString text() const { return field_->text(); }
    void setText(const QString& text);
    void setPlaceholder(const QString& placeholder);
    void endEditing() { field_->endEditing(); }
    TextField* field() const { return field_; }
    Button* cancelButton() const { return cancel_; }

    QSize sizeHint() const override;

  signals:
    void began();
    void edited(const QString& text);
    void searched(const QString& text);  // the search key
    void cancelled();                    // the field is empty again by then
    void ended();

  protected:
    void layoutChildren() override;
    void touchesEnded(const TouchEvent& event) override;

  private:
    void updateCancel();

    TextField* field_;
    Button* cancel_;
};
