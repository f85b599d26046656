#include <gtest/gtest.h>

#include <QPainter>
#include <cmath>

#include "app/shell/theme_manager.h"

namespace {

QColor over(const QColor& front, const QColor& behind) {
    QImage pixel(1, 1, QImage::Format_RGB32);
    pixel.fill(behind);
    QPainter(&pixel).fillRect(pixel.rect(), front);
    return pixel.pixelColor(0, 0);
}

double luminance(const QColor& color) {
    const auto linear = [](double part) {
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

double contrast(const QColor& one, const QColor& other) {
    const auto [darker, lighter] = std::minmax({luminance(one), luminance(other)});
    return (lighter + 0.05) / (darker + 0.05);
}

TEST(ThemesTest, CanBeReadAlsoOverSnow) {
    for (const QString& name : ThemeManager::themeNames()) {
        const Palette& theme = ThemeManager::paletteOf(name);
        const Palette film = theme.overFilm();
        const QColor panel = over(film.pane, Qt::white);
        const std::tuple<const char*, QColor, QColor> cases[] = {{"text", theme.text, theme.raised},
                                                                 {"details", theme.secondary, theme.raised},
                                                                 {"texts over a film", film.text, panel},
                                                                 {"times over a film", film.secondary, panel},
                                                                 {"what is active there", film.accent, panel}};
        for (const auto& [what, front, behind] : cases)
            EXPECT_GE(contrast(over(front, behind), behind), 4.5) << name.toStdString() << ": " << what;
    }
}

}  // namespace
