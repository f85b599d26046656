// Movement that says where things come from. State changes at once; only the picture follows, so nothing ever waits.
#pragma once

#include <QPointer>
#include <QRect>
#include <functional>

class QObject;
class QWidget;
class View;

namespace animation {

constexpr int slide = 250;  // panes, in milliseconds
constexpr int fade = 150;   // controls

void setEnabled(bool enabled);  // off: everything ends at once, as people who dislike motion and tests prefer
bool isEnabled();

// Calls `step` with 0 to 1, eased, and then `done`. A second run with the same name takes the first one's place, whose
// `done` isn't called. Ends silently when `context` is deleted.
void run(QObject* context, const char* name, int duration, std::function<void(double)> step,
         std::function<void()> done = {});
void stop(QObject* context, const char* name);

void moveTo(QWidget* widget, const QRect& geometry, int duration = slide, std::function<void()> done = {});
void fadeIn(View* view, int duration = fade);
// Hides it; fingers go to what is behind it from now on.
void fadeOut(View* view, int duration = fade, std::function<void()> done = {});

}  // namespace animation
