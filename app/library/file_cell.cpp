#include "app/library/file_cell.h"

#include <array>

#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/tables/row_measures.h"

namespace {

// A little too much rather than too little: letters that stand together may be narrower than each alone. Each letter
// is only measured once, since folders are large.
double widthAtMost(const QString& text) {
    static const QFontMetricsF metrics(themeFont(TextStyle::Row));
    static std::array<float, 0x10000> widths;  // 0 until it is measured
    double width = 0;
    for (const QChar letter : text) {
        float& own = widths[letter.unicode()];
        if (own == 0) {
            // Emoji are wider than high, and come in two halves.
            const double measured = letter.isSurrogate() ? 0.7 * metrics.height() : metrics.horizontalAdvance(letter);
            own = std::max(float(measured), 0.01F);  // accents have none
        }
        width += double(own);
    }
    return width;
}

}  // namespace

int FileCell::roomFor(int width, int buttons, bool hasAccessory) {
    const int room = width - row_measures::textLeft - measure::margin - buttons * measure::touch;
    if (hasAccessory) return room - measure::icon - row_measures::gap;
    return buttons > 0 ? room + row_measures::gap : room;
}

int FileCell::heightFor(const QString& name, int width, int buttons, bool hasAccessory) {
    static const int line = QFontMetrics(themeFont(TextStyle::Row)).height();
    return widthAtMost(name) <= roomFor(width, buttons, hasAccessory) ? measure::row : measure::row + line;
}

FileCell::FileCell() {
    textLabel()->setElide(Qt::ElideMiddle);
}

void FileCell::setNeighbours(const QString& above, const QString& below) {
    const QString& name = textLabel()->text();
    const auto alike = [&](const QString& other) { return std::ranges::mismatch(name, other).in1 - name.begin(); };
    const qsizetype differs = std::max(alike(above), alike(below));
    // With the beginning of that word, if there is one nearby.
    constexpr int nearby = 8;
    qsizetype from = std::min(differs, name.size());
    while (from > 0 && differs - from < nearby && name[from - 1].isLetterOrNumber()) --from;
    textLabel()->setCounts(int(from));
}

void FileCell::setActions(const QList<Action>& actions) {
    if (columns_ == 1 && actions.size() > 1)
        return setActions({{"more", localized("More"), [this, actions] { offer(actions); }}});
    while (buttons_.size() < actions.size()) buttons_.append(addButton({}, {}));
    for (qsizetype i = 0; i < buttons_.size(); i++) {
        // Hiding one lets go of the finger that meant another action.
        const bool isSame = i < actions.size() && buttons_[i]->accessibleName() == actions[i].name;
        if (!isSame) buttons_[i]->hide();
        disconnect(buttons_[i], &Button::tapped, this, nullptr);  // screen readers can press a hidden one, too
        if (i >= actions.size()) continue;
        connect(buttons_[i], &Button::tapped, this, actions[i].run);
        buttons_[i]->setIcon(actions[i].icon);
        buttons_[i]->setAccessibleName(actions[i].name);
        buttons_[i]->show();
    }
    setNeedsLayout();
}

void FileCell::layoutContent(const QRect& content) {
    QRect area = content;
    const int buttons = columns_ * measure::touch - row_measures::gap;
    if (columns_ > 0)
        area.setRight(std::min(area.right(), width() - measure::margin - buttons - this->content()->x() - 1));
    TableCell::layoutContent(area);
}

void FileCell::offer(const QList<Action>& actions) {
    QStringList names;  // which a button may have in small letters
    for (const Action& action : actions) names.append(action.name.left(1).toUpper() + action.name.mid(1));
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
