// A screen, or a part of one that has a life of its own.
#pragma once

#include <QObject>
#include <QPointer>
#include <functional>

#include "platform/ui/controls/button.h"
#include "platform/ui/view.h"

class NavigationController;
class Popover;
class PresentationLayer;

// FormSheet: a card in the middle of a wide window. In a narrow one all of them cover it.
enum class Presentation { FullScreen, FormSheet };

// Ownership: whoever shows a controller (navigation, presentation, popover, addChild) adopts it if it has no parent,
// and deletes it when it leaves. One that has a parent stays with it, and can be shown again.
//
// Life: constructor, loadView() and viewDidLoad() when its view is first needed, then will/did appear and will/did
// disappear each time it comes and goes, whether it is pushed, presented, covered or its parent goes with it.
class ViewController : public QObject {
    Q_OBJECT
  public:
    explicit ViewController(QObject* parent = nullptr);
    ~ViewController() override;

    View* view();  // made now if need be; deleted with the controller
    bool isViewLoaded() const { return view_; }
    bool isVisible() const { return appearance_ == Appearance::Visible || appearance_ == Appearance::Appearing; }

    const QString& title() const { return title_; }
    void setTitle(const QString& title);

    // What the navigation bar shows for this screen. The buttons belong to the controller.
    void setLeftItems(const QList<QWidget*>& items);   // instead of the back button
    void setRightItems(const QList<QWidget*>& items);  // the first one is outermost
    void setTitleView(QWidget* view);                  // instead of the title
    const QList<QPointer<QWidget>>& leftItems() const { return leftItems_; }
    const QList<QPointer<QWidget>>& rightItems() const { return rightItems_; }
    QWidget* titleView() const { return titleView_; }
    void setHidesNavigationBar(bool hides);
    bool hidesNavigationBar() const { return hidesNavigationBar_; }

    // "Edit" and "Done": switches setEditing().
    Button* editButton();
    bool isEditing() const { return editing_; }
    virtual void setEditing(bool editing);

    // Shows a controller above everything in this window, sliding up. Several can lie one above another.
    void present(ViewController* controller, Presentation style = Presentation::FullScreen,
                 std::function<void()> done = {});
    // Closes what this screen has presented; if that is nothing, the presentation or popover that it is in, however
    // deep.
    void dismiss(std::function<void()> done = {});
    ViewController* presented() const;
    bool isInPresentation() const;

    // The size that a popover or form sheet gives it; empty for the usual one.
    QSize preferredSize() const { return preferredSize_; }
    void setPreferredSize(const QSize& size);

    ViewController* parentController() const { return parentController_; }
    NavigationController* navigationController() const;  // the one that it is on, or null
    // Opens the next screen on that navigation, or returns to the one before this. Neither does anything once this
    // screen has left or another one covers it: what it still does then, in answer to something slow, comes too late.
    void goTo(ViewController* next);
    void goBack();
    Orientation orientation();

    // For controllers made of others (a pane stack, tabs). Place the child's view yourself; it appears with this
    // controller from showChild() to hideChild(). `duration`: of the animation that brings or takes it, in ms.
    void addChild(ViewController* child, QWidget* container = nullptr);
    void showChild(ViewController* child, int duration = 0);
    void hideChild(ViewController* child, int duration = 0);
    void removeChild(ViewController* child, int duration = 0);
    const QList<ViewController*>& children() const { return children_; }

  signals:
    void titleChanged(const QString& title);
    void barChanged();
    void preferredSizeChanged();

  protected:
    virtual View* loadView();  // a plain view in the pane's colour by default
    virtual void viewDidLoad() {}
    virtual void viewWillAppear() {}
    virtual void viewDidAppear() {}
    virtual void viewWillDisappear() {}
    virtual void viewDidDisappear() {}
    virtual void viewDidLayout() {}  // the view has its size: place what is in it
    virtual void viewWillRotate(Orientation orientation) {}
    virtual void viewDidRotate(Orientation orientation) {}

    // What no view handled. The default passes it on to the view around this screen.
    virtual void touchesBegan(const TouchEvent& event);
    virtual void touchesMoved(const TouchEvent& event);
    virtual void touchesEnded(const TouchEvent& event);
    virtual void touchesCancelled(const TouchEvent& event);
    virtual bool keyPressed(QKeyEvent* event) { return false; }  // true: handled

  private:
    friend class View;
    friend class AppWindow;
    friend class PresentationLayer;
    friend class Popover;

    enum class Appearance { Hidden, Appearing, Visible, Disappearing };
    void changeAppearance(bool appear, int duration);
    void settleAppearance();  // what is under way is over now
    void rotate(Orientation orientation, bool done);
    NavigationController* navigationInFront() const;
    bool offerKey(QKeyEvent* event);  // to the innermost screen first
    QList<ViewController*> findPresenting();

    QPointer<View> view_;
    QString title_;
    QList<QPointer<QWidget>> leftItems_, rightItems_;
    QPointer<QWidget> titleView_;
    QPointer<Button> editButton_;
    QPointer<ViewController> presented_;
    QPointer<PresentationLayer> layer_;  // that carries it
    QPointer<Popover> popover_;          // the same
    ViewController* parentController_ = nullptr;
    QList<ViewController*> children_;
    QList<ViewController*> shownChildren_;
    QSize preferredSize_;
    Appearance appearance_ = Appearance::Hidden;
    int appearanceSerial_ = 0;
    bool hidesNavigationBar_ = false;
    bool editing_ = false;
    bool adopted_ = false;
};
