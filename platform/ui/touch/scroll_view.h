#pragma once

#include <QBasicTimer>

#include "platform/ui/view.h"

class PanRecognizer;

// A window onto something larger. It follows the finger and comes to rest by itself, bounces at the ends, and also
// listens to wheel, touchpad and keyboard.
class ScrollView : public View {
    Q_OBJECT
  public:
    explicit ScrollView(QWidget* parent = nullptr);

    // What is scrolled; owned by this view. It gets the full width, and the height that it asks for.
    QWidget* content() const { return content_; }
    void setContent(QWidget* content);

    Qt::Orientations axes() const { return axes_; }
    void setAxes(Qt::Orientations axes);  // vertical by default
    void setScrollEnabled(bool enabled);
    void setPaging(bool paging);  // rests at whole widths and heights

    QPointF offset() const { return offset_; }
    void setOffset(QPointF offset, bool animated = false);  // kept within the ends
    QSizeF contentSize() const { return contentSize_; }
    void scrollToShow(const QRectF& rect, bool animated = true);  // in the content

    // Room above the first row, held open while a refresh runs.
    void setTopInset(int inset);
    bool isDragging() const { return dragging_; }
    bool isMoving() const { return motion_.isActive(); }

    // For keys that nobody wanted. Arrows lead into the largest list, wherever the pointer is; others move the list
    // under it. No row is opened by that.
    static void offerKey(QWidget* window, QKeyEvent* event);

  signals:
    void scrolled(QPointF offset);  // below 0 while pulled past the start
    void dragBegan();
    void dragEnded(QPointF offset);
    void rested();

  protected:
    // What is seen stays where it is, though so much more lies above it.
    void setContentSize(const QSizeF& size, double grownAbove = 0);
    virtual void offsetChanged();  // moves the content; called for each step
    // Takes the keyboard, and shows on which row it is; false if there is none that one could choose.
    virtual bool enterByKey() { return false; }
    void layoutChildren() override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

  private:
    class Indicator;
    struct Axis {
        double velocity = 0;
        double target = 0;
        bool homing = false;  // on its way to the target; otherwise thrown, and slowing down
    };

    double end(Qt::Orientation axis) const;  // the largest offset
    double start(Qt::Orientation axis) const { return axis == Qt::Vertical ? -topInset_ : 0; }
    QPointF kept(QPointF offset) const;  // within the ends
    void moveTo(QPointF offset);
    void home(QPointF target);
    void release(QPointF velocity);
    bool advance(Axis& axis, double& offset, double seconds, double start, double end);
    void startMotion();
    void stopMotion();

    QPointer<QWidget> content_;
    PanRecognizer* pan_;
    Indicator* indicator_;
    Qt::Orientations axes_ = Qt::Vertical;
    QSizeF contentSize_;
    QPointF offset_, dragStart_;
    QPointF page_;   // that was there, or on its way, when a finger took it
    QPointF drawn_;  // how far from there it has been at most
    int topInset_ = 0;
    bool dragging_ = false;
    bool paging_ = false;
    bool isThrown_ = false;  // by a finger, so the next one stops it; a click after wheel or keys means what is there
    Axis x_, y_;
    QBasicTimer motion_;
    double lastStep_ = 0;  // the moment of it
};
