#include "app/library/file_cell.h"

#include "platform/foundation/localization.h"
#include "platform/ui/alert.h"

FileCell::FileCell() {
    textLabel()->setElide(Qt::ElideMiddle);
}

void FileCell::setActions(const QList<Action>& actions) {
    if (isNarrow_ && actions.size() > 1)
        return setActions({{"more", localized("More"), [this, actions] { offer(actions); }}});
    actions_ = actions;
    while (buttons_.size() < actions.size()) {
        const qsizetype index = buttons_.size();
        buttons_.append(addButton({}, {}));
        connect(buttons_.last(), &Button::tapped, this, [this, index] {
            const auto run = actions_[index].run;  // the row may change meanwhile
            run();
        });
    }
    for (qsizetype i = 0; i < buttons_.size(); i++) {
        buttons_[i]->setVisible(i < actions.size());
        if (i >= actions.size()) continue;
        buttons_[i]->setIcon(actions[i].icon);
        buttons_[i]->setAccessibleName(actions[i].name);
    }
    setNeedsLayout();
}

void FileCell::offer(const QList<Action>& actions) {
    QStringList names;
    for (const Action& action : actions) names.append(action.name);
    auto* sheet = new ActionSheet(textLabel()->text(), names + QStringList(localized("Cancel")), int(names.size()));
    connect(sheet, &ActionSheet::chosen, this, [actions](int chosen) {
        if (chosen < actions.size()) actions[chosen].run();
    });
    sheet->show(buttons_.first());
}

void FileCell::setPlaying(bool playing) {
    setMarked(playing);
    if (playing) setAccessoryIcon("audio", localized("Playing"));
}
