// Movements that mean something. A recognizer belongs to the view it watches and is deleted with it.
#pragma once

#include <QObject>
#include <QPointF>
#include <functional>

#include "platform/ui/touch/touch.h"

class View;

// Sees all fingers that come down on its view or inside it. When it recognizes its movement it takes them over: the
// views under them get touchesCancelled(). Of several, the innermost that recognizes first wins.
class GestureRecognizer : public QObject {
    Q_OBJECT
  public:
    explicit GestureRecognizer(View* view);
    ~GestureRecognizer() override;

    View* view() const { return view_; }
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);

  protected:
    virtual void began(const TouchEvent& event) = 0;
    virtual void moved(const TouchEvent& event) = 0;
    virtual void ended(const TouchEvent& event) = 0;
    virtual void cancelled() = 0;
    // Takes all fingers of the gesture over. False: somebody else has them already, so give up.
    bool claim();
    // Whether fingers that this one has taken over can still become ours.
    virtual bool outranks(const GestureRecognizer& owner) const { return false; }
    // Whether it is over for all its fingers when one of them leaves. The others then begin anew.
    virtual bool endsWithOne() const { return false; }

  private:
    friend class TouchRouter;
    View* view_;
    bool enabled_ = true;
};

enum class Direction { Left, Right, Up, Down };

// One quick stroke of one finger.
class SwipeRecognizer : public GestureRecognizer {
    Q_OBJECT
  public:
    SwipeRecognizer(View* view, Direction direction);

  signals:
    void swiped();

  protected:
    void began(const TouchEvent& event) override;
    void moved(const TouchEvent& event) override;
    void ended(const TouchEvent& event) override;
    void cancelled() override;

  private:
    Direction direction_;
    bool tracking_ = false;
    qint64 began_ = 0;
};

// One finger that drags along the allowed axes.
class PanRecognizer : public GestureRecognizer {
    Q_OBJECT
  public:
    explicit PanRecognizer(View* view, Qt::Orientations axes = Qt::Horizontal | Qt::Vertical);

    void setAxes(Qt::Orientations axes) { axes_ = axes; }
    // Asked with the movement so far before the pan begins; false leaves the finger to others.
    std::function<bool(QPointF start, QPointF offset)> mayBegin;
    // Asked when the finger comes down; true takes it at once (a list that is to be stopped).
    std::function<bool()> beginsAtOnce;

  signals:
    void panBegan(QPointF start);     // in the view
    void panMoved(QPointF offset);    // from the start
    void panEnded(QPointF velocity);  // points a second
    void panCancelled();

  protected:
    void began(const TouchEvent& event) override;
    void moved(const TouchEvent& event) override;
    void ended(const TouchEvent& event) override;
    void cancelled() override;

  private:
    struct Sample {
        qint64 time;
        QPointF position;
    };
    QPointF velocity(qint64 now) const;

    Qt::Orientations axes_;
    int finger_ = -1;
    bool panning_ = false;
    QPointF start_, slop_;
    QList<Sample> samples_;
};

// Two fingers that move apart or together; a touchpad's pinch and Ctrl with the wheel count too.
class PinchRecognizer : public GestureRecognizer {
    Q_OBJECT
  public:
    explicit PinchRecognizer(View* view);
    void pinchBy(double factor, QPointF centre);  // a whole pinch at once

  signals:
    void pinchBegan(QPointF centre);             // in the view
    void pinched(double scale, QPointF centre);  // since it began
    void pinchEnded();

  protected:
    void began(const TouchEvent& event) override;
    void moved(const TouchEvent& event) override;
    void ended(const TouchEvent& event) override;
    void cancelled() override;
    bool endsWithOne() const override { return true; }
    void begin(const TouchEvent& event);  // whatever the two fingers do; unless somebody else has them

  private:
    QPointF centreOf(const TouchEvent& event) const;

    bool pinching_ = false;
    double startDistance_ = 0;
};
