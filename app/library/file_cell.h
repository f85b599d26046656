#pragma once

#include <functional>

#include "platform/ui/tables/table_cell.h"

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
    // The height of a row whose name takes a second line if it must. At its end it has so many buttons, and perhaps an
    // accessory. Quick enough to be asked for each file of a large folder.
    static int heightFor(const QString& name, int width, int buttons, bool hasAccessory);
    static int roomFor(int width, int buttons, bool hasAccessory);  // in the width

    // The names above and below this one. Where it is too long, what tells it from them stays in sight.
    void setNeighbours(const QString& above, const QString& below);

    // A list has room for so many buttons beside its names, in columns of their own: what stands before them lines up,
    // and where there is one only, several actions share it. Call it before setActions().
    void setColumns(int columns) { columns_ = columns; }
    void setActions(const QList<Action>& actions);  // in reading order
    void setPlaying(bool playing);                  // call it after setAccessory()

  protected:
    void layoutContent(const QRect& content) override;

  private:
    void offer(const QList<Action>& actions);

    int columns_ = 0;
    QList<Button*> buttons_;
};
