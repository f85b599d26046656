// A screen, or a part of one that has a life of its own.
#pragma once

#include <QObject>
#include <QPointer>
#include <functional>

#include "platform/ui/button.h"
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
    bool isViewLoaded() const { return m_view; }
    bool isVisible() const { return m_appearance == Appearance::Visible || m_appearance == Appearance::Appearing; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);

    // What the navigation bar shows for this screen. The buttons belong to the controller.
    void setLeftItems(const QList<QWidget*>& items);   // instead of the back button
    void setRightItems(const QList<QWidget*>& items);  // the first one is outermost
    void setTitleView(QWidget* view);                  // instead of the title
    const QList<QPointer<QWidget>>& leftItems() const { return m_leftItems; }
    const QList<QPointer<QWidget>>& rightItems() const { return m_rightItems; }
    QWidget* titleView() const { return m_titleView; }
    void setHidesNavigationBar(bool hides);
    bool hidesNavigationBar() const { return m_hidesNavigationBar; }
    void setHidesBottomBar(bool hides) { m_hidesBottomBar = hides; }  // for the shell's row of buttons on phones
    bool hidesBottomBar() const { return m_hidesBottomBar; }

    // "Edit" and "Done": switches setEditing().
    Button* editButton();
    bool isEditing() const { return m_editing; }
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
    QSize preferredSize() const { return m_preferredSize; }
    void setPreferredSize(const QSize& size);

    ViewController* parentController() const { return m_parentController; }
    NavigationController* navigationController() const;  // the one that it is on, or null
    Orientation orientation();

    // For controllers made of others (a pane stack, tabs). Place the child's view yourself; it appears with this
    // controller from showChild() to hideChild(). `duration`: of the animation that brings or takes it, in ms.
    void addChild(ViewController* child, QWidget* container = nullptr);
    void showChild(ViewController* child, int duration = 0);
    void hideChild(ViewController* child, int duration = 0);
    void removeChild(ViewController* child, int duration = 0);
    const QList<ViewController*>& children() const { return m_children; }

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
    bool offerKey(QKeyEvent* event);  // to the innermost screen first
    QList<ViewController*> findPresenting();

    QPointer<View> m_view;
    QString m_title;
    QList<QPointer<QWidget>> m_leftItems, m_rightItems;
    QPointer<QWidget> m_titleView;
    QPointer<Button> m_editButton;
    QPointer<ViewController> m_presented;
    QPointer<PresentationLayer> m_layer;  // that carries it
    QPointer<Popover> m_popover;          // the same
    ViewController* m_parentController = nullptr;
    QList<ViewController*> m_children;
    QList<ViewController*> m_shownChildren;
    QSize m_preferredSize;
    Appearance m_appearance = Appearance::Hidden;
    int m_appearanceSerial = 0;
    bool m_hidesNavigationBar = false;
    bool m_hidesBottomBar = false;
    bool m_editing = false;
    bool m_adopted = false;
};
