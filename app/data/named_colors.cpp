#include "app/data/named_colors.h"

QColor colourNamed(const QString& name, const QColor& otherwise) {
    static const struct {
        const char* name;
        QColor color;
    } colors[] = {
        {"Red", Qt::red},
        {"Green", Qt::green},
        {"Blue", Qt::blue},
        {"White", Qt::white},
        {"Black", Qt::black},
        {"Yellow", Qt::yellow},
        {"Cyan", Qt::cyan},
        {"Magenta", Qt::magenta},
        {"Orange", QColor(255, 128, 0)},
        {"Purple", QColor(128, 0, 128)},
    };
    for (const auto& color : colors)
        if (name == color.name) return color.color;
    return otherwise;
}
