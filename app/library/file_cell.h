#pragma once

#include <functional>

#include "platform/ui/table_cell.h"

// A row with buttons that differ from file to file, and from mode to mode.
class FileCell : public TableCell {
    Q_OBJECT
  public:
    struct Action {
        const char* icon;
        QString name;
        std::function<void()> run;
    };

    FileCell();
    void setNarrow(bool narrow) { isNarrow_ = narrow; }  // several actions then share a button; for setActions()
    void setActions(const QList<Action>& actions);       // in reading order
    void setPlaying(bool playing);                       // call it after setAccessory()

  private:
    void offer(const QList<Action>& actions);

    bool isNarrow_ = false;
    QList<Button*> buttons_;
    QList<Action> actions_;
};
