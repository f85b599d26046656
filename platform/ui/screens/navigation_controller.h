#pragma once

#include "platform/ui/screens/view_controller.h"

class Label;

// The bar above a screen: back or other buttons, a title, more buttons.
class NavigationBar : public View {
    Q_OBJECT
  public:
    explicit NavigationBar(QWidget* parent = nullptr);

    void setTranslucent(bool translucent);  // white on translucent black, for photos and films
    bool isTranslucent() const { return translucent_; }
    Button* backButton() const { return back_; }
    QSize sizeHint() const override;

  protected:
    void layoutChildren() override;
    void paintEvent(QPaintEvent* event) override;

  private:
    friend class NavigationController;
    void show(ViewController* controller, const QString& backTitle, bool hasBack);
    bool shows(const ViewController* controller) const { return controller_ == controller; }
    void clear();

    Button* back_;
    Label* title_;
    QPointer<ViewController> controller_;
    bool hasBack_ = false;
    bool translucent_ = false;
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
    void setStack(const QList<ViewController*>& controllers);
    ViewController* top() const;
    ViewController* root() const;
    const QList<ViewController*>& stack() const { return stack_; }

    NavigationBar* bar();
    // A way back from the first screen, for a stack that lies on something else (one pane at a time on a phone). A
    // swipe brings `previous` along, which waits at its left.
    void setRootBack(const QString& title, std::function<void()> back, View* previous = nullptr);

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
    std::pair<View*, View*> layers();
    void peelTo(double x);
    void settleBack();

    QList<ViewController*> stack_;
    QPointer<NavigationBar> bar_;
    QPointer<View> container_;
    QString rootBackTitle_;
    std::function<void()> rootBack_;
    QPointer<View> rootPrevious_;
};
