// Questions and notices above everything else. None of them blocks: the answer comes as a signal.
#pragma once

#include <QPointer>
#include <QStringList>

#include "platform/ui/controls/icon.h"
#include "platform/ui/view.h"

class TextField;

// Usage:
//   auto* alert = new Alert(localized("Delete"), message, {localized("Cancel"), localized("Delete")});
//   connect(alert, &Alert::answered, this, [this](int button) { ... });
//   alert->show();
// It deletes itself when it is closed; keep a QPointer to it if you want to close or change it.
class Alert : public QObject {
    Q_OBJECT
  public:
    Alert(const QString& title, const QString& message, const QStringList& buttons);
    ~Alert() override;

    QString title() const;
    QString message() const;
    QStringList buttons() const;
    void setCancelButton(int index);    // what Escape answers; the first one by default
    void setDangerButton(int index);    // what can't be undone: the Return key never answers it
    void setContent(QWidget* content);  // below the message; owned by the alert; may change while it shows
    // Return moves on to the next field; on the last one it answers.
    TextField* addField(const QString& placeholder, bool secure = false);
    QString fieldText(int index) const;

    void show(QWidget* in = nullptr);  // the window of `in`, or the main one; the newest covers the others
    void dismiss();                    // no answer
    bool isVisible() const;
    void press(int index);  // as if tapped

  signals:
    void answered(int button);
    void closed();  // in every case, after answered()

  private:
    class Panel;
    QPointer<Panel> panel_;
};

// A choice of actions, at the bottom of a phone, beside its origin on larger screens. Deletes itself when closed.
class ActionSheet : public QObject {
    Q_OBJECT
  public:
    explicit ActionSheet(const QString& title, const QStringList& buttons, int cancelIndex = -1, int dangerIndex = -1);
    ~ActionSheet() override;

    void show(QWidget* from = nullptr, const QRect& rect = {});  // a rectangle in `from`, or all of it
    void dismiss();
    bool isVisible() const;
    void press(int index);

  signals:
    void chosen(int button);  // after it closed; a tap outside and Escape give the cancel index

  private:
    class Panel;
    void finish(int index);

    QPointer<Panel> panel_;
    QStringList buttons_;
    int cancelIndex_;
};

// A word in passing, with a check mark: "Added to queue". Goes by itself and is never in the way: it stays above the
// `covered` points at the window's bottom, where the screen has controls.
void showNotice(const QString& text, const Icon& icon = "check", QWidget* in = nullptr, int covered = 0);

// Says what is going on and keeps fingers off until it is deleted.
class ActivityOverlay : public QObject {
    Q_OBJECT
  public:
    explicit ActivityOverlay(const QString& text, QWidget* in = nullptr);
    ~ActivityOverlay() override;

    void setText(const QString& text);
    void setProgress(double progress);     // 0 to 1; below 0 for the turning sign
    void setCancel(const QString& title);  // adds a button

  signals:
    void cancelled();

  private:
    class Panel;
    QPointer<Panel> panel_;
};
