#pragma once

#include "platform/ui/view_controller.h"

class Label;

// The bar above a screen: back or other buttons, a title, more buttons.
class NavigationBar : public View {
    Q_OBJECT
  public:
    explicit NavigationBar(QWidget* parent = nullptr);

    void setTranslucent(bool translucent);  // white on translucent black, for photos and films
    bool isTranslucent() const { return m_translucent; }
    Button* backButton() const { return m_back; }
    QSize sizeHint() const override;

  protected:
    void layoutChildren() override;
    void paintEvent(QPaintEvent* event) override;

  private:
    friend class NavigationController;
    void show(ViewController* controller, const QString& backTitle, bool hasBack);
    bool shows(const ViewController* controller) const { return m_controller == controller; }
    void clear();

    Button* m_back;
    Label* m_title;
    QPointer<ViewController> m_controller;
    bool m_hasBack = false;
    bool m_translucent = false;
};

// A stack of screens, of which the top one shows. Back, Escape or a swipe from the left edge return to the one below.
class NavigationController : public ViewController {
    Q_OBJECT
  public:
    explicit NavigationController(ViewController* root = nullptr, QObject* parent = nullptr);
    ~NavigationController() override;

    void push(ViewController* controller, bool animated = true);
    void pop(bool animated = true);  // nothing on the last screen
    void popTo(ViewController* controller, bool animated = true);
    void popToRoot(bool animated = true);
    void setStack(const QList<ViewController*>& controllers);
    ViewController* top() const;
    ViewController* root() const;
    const QList<ViewController*>& stack() const { return m_stack; }

    NavigationBar* bar();
    void setBarHidden(bool hidden);  // for all screens; ViewController::setHidesNavigationBar() is for one
    // A way back from the first screen, for a stack that lies on something else (one pane at a time on a phone).
    void setRootBack(const QString& title, std::function<void()> back);

  signals:
    void topChanged(ViewController* top);

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewDidLayout() override;
    bool keyPressed(QKeyEvent* event) override;

  private:
    void change(const QList<ViewController*>& stack, bool animated);
    void updateBar();
    void updatePreferredSize();
    bool isBarShown() const;
    bool canGoBack() const;
    void back();
    void peelTo(double x);
    void settleBack();

    QList<ViewController*> m_stack;
    QPointer<NavigationBar> m_bar;
    QPointer<View> m_container;
    bool m_barHidden = false;
    QString m_rootBackTitle;
    std::function<void()> m_rootBack;
};
