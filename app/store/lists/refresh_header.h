#pragma once

#include <QDateTime>

#include "platform/ui/view.h"

class Label;
class ScrollView;

// Lies above the first row of a list, which owns it, and asks for a reload when the list is pulled far enough.
class RefreshHeader : public View {
    Q_OBJECT
  public:
    enum class State {
        off,       // there is nothing to reload now
        ready,     // seen while the list is pulled
        offered,   // always seen, above a list without rows
        updating,  // holds the list open
    };

    explicit RefreshHeader(ScrollView* list);
    void setState(State state, const QDateTime& lastUpdated);

  signals:
    void released();

  private:
    bool isPulledEnough() const;
    void follow();

    ScrollView* list_;
    Label *status_, *lastUpdated_;
    State state_ = State::off;
};
