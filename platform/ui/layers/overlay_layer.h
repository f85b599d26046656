// What sheets, popovers, alerts and notices have in common: they cover their window, dim it if they are modal, keep
// the keyboard to themselves and give it back.
#pragma once

#include <QPointer>

#include "platform/ui/animation.h"
#include "platform/ui/view.h"

class OverlayLayer : public View {
    Q_OBJECT
  public:
    // A new layer lies above all others of its level and below those of higher ones. But no activity keeps fingers off
    // a screen that comes later: another program wants it, such as a film.
    enum class Level { Screen, Activity, Alert, Notice };

    // The window of `in`, or the application's main one; null if there is no window at all.
    static QWidget* windowFor(const QWidget* in);
    static QList<OverlayLayer*> layersIn(const QWidget* window);  // lowest first
    // The one that has the keyboard to itself; null if there is none.
    static OverlayLayer* frontIn(const QWidget* window);
    // No finger reaches this widget: it lies behind the front, or in something that leaves.
    static bool isCovered(const QWidget* widget);

    OverlayLayer(QWidget* window, Level level);

    Level level() const { return level_; }
    bool isClosing() const { return closing_; }
    void setDimming(double dimming) { dimming_ = dimming; }  // 0 to 1

    void open(int duration = animation::fade);
    // Gives keyboard and touches back at once; the picture goes in `duration`, then the layer deletes itself.
    void close(int duration = animation::fade);

  protected:
    void giveBackFocus();                // unless somebody has it
    virtual void appear(double part) {}  // 0 to 1 while it opens, back to 0 while it closes
    virtual void gone() {}               // before it deletes itself
    virtual void escape() {}
    virtual void touchedOutside() {}  // a tap beside everything in it
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent* event) override;
    void touchesBegan(const TouchEvent& event) override {}
    void touchesMoved(const TouchEvent& event) override {}
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override {}
    void paintEvent(QPaintEvent* event) override;

  private:
    void setPart(double part);
    void frontChanged();

    Level level_;
    double dimming_ = 0.5;
    double part_ = 0;
    bool closing_ = false;
    QPointer<QWidget> focusBefore_;
};
