#include "platform/ui/theme.h"

#include <QApplication>
#include <QFontDatabase>
#include <QPalette>
#include <QWidget>
#include <cmath>

#include "platform/ui/view.h"

namespace {

// The same in all themes, and readable in each.
const QColor dangerColor{0xd6, 0x3a, 0x40}, warningColor{0xff, 0x6b, 0x6b};

// For what isn't ours, such as the menu of a text field.
void tellQt(const Palette& colors) {
    QPalette palette;
    palette.setColor(QPalette::Window, colors.raised);
    palette.setColor(QPalette::Base, colors.raised);
    palette.setColor(QPalette::Button, colors.raised);
    palette.setColor(QPalette::Light, colors.raised);  // the shadow of disabled entries: none
    palette.setColor(QPalette::Dark, colors.line);
    palette.setColor(QPalette::WindowText, colors.text);
    palette.setColor(QPalette::Text, colors.text);
    palette.setColor(QPalette::ButtonText, colors.text);
    palette.setColor(QPalette::PlaceholderText, colors.secondary);
    palette.setColor(QPalette::Highlight, colors.accent);
    palette.setColor(QPalette::HighlightedText, colors.pane);
    palette.setColor(QPalette::Disabled, QPalette::Text, colors.secondary);
    palette.setColor(QPalette::Disabled, QPalette::WindowText, colors.secondary);
    palette.setColor(QPalette::Disabled, QPalette::ButtonText, colors.secondary);
    QApplication::setPalette(palette);
}

QStringList fontFamilies() {
    static const QStringList families = [] {
        const QString system = QFontDatabase::systemFont(QFontDatabase::GeneralFont).family();
        return QFontDatabase::hasFamily("Inter") ? QStringList{"Inter", system} : QStringList{system};
    }();
    return families;
}

// How light a colour looks, 0 to 1.
double luminance(const QColor& color) {
    auto linear = [](double part) { return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4); };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

double contrast(const QColor& front, const QColor& behind) {
    const double one = luminance(front) + 0.05, other = luminance(behind) + 0.05;
    return std::max(one, other) / std::min(one, other);
}

}  // namespace

Palette Palette::overFilm() const {
    const QColor white(Qt::white), panel(0x10, 0x12, 0x1a, 204);
    // What is active can be read on a panel that lies on snow, and still looks like the accent.
    const auto onSnow = [&](int part) { return 255 - (255 - part) * panel.alpha() / 255; };
    const QColor brightest(onSnow(panel.red()), onSnow(panel.green()), onSnow(panel.blue()));
    QColor active = accent;
    while (contrast(active, brightest) < 4.5) active = active.lighter(105);
    auto veil = [&](double alpha) { return QColor(255, 255, 255, int(alpha * 255)); };
    return {.background = Qt::black,
            .pane = panel,
            .raised = veil(0.12),
            .line = veil(0.2),
            .text = white,
            .secondary = veil(0.72),
            .accent = active,
            .selection = selection};
}

QColor ThemeColor::in(const QWidget* widget) const {
    if (role_ == ColorRole::None) return color_;
    if (role_ == ColorRole::Danger) return dangerColor;
    if (role_ == ColorRole::Warning) return warningColor;
    const Palette& palette = Theme::paletteOf(widget);
    switch (role_) {
        case ColorRole::Background:
            return palette.background;
        case ColorRole::Pane:
            return palette.pane;
        case ColorRole::Raised:
            return palette.raised;
        case ColorRole::Line:
            return palette.line;
        case ColorRole::Secondary:
            return palette.secondary;
        case ColorRole::Accent:
            return palette.accent;
        case ColorRole::Selection:
            return palette.selection;
        default:
            return palette.text;
    }
}

QColor readableOn(const QColor& fill) {
    return luminance(fill) > 0.18 ? QColor(0x0d, 0x0f, 0x13) : QColor(Qt::white);  // equally far from both
}

Theme::Theme() {
    tellQt(palette_);
}

Theme& Theme::current() {
    static Theme* theme = new Theme;  // outlives every widget
    return *theme;
}

void Theme::setPalette(const Palette& palette) {
    if (palette_ == palette) return;
    palette_ = palette;
    tellQt(palette);
    emit changed();
    for (QWidget* widget : QApplication::allWidgets()) widget->update();
}

const Palette& Theme::paletteOf(const QWidget* widget) {
    for (; widget; widget = widget->parentWidget()) {
        auto* view = qobject_cast<const View*>(widget);
        if (view && view->colors()) return *view->colors();
    }
    return current().palette();
}

QFont themeFont(int size, QFont::Weight weight) {
    QFont font;
    font.setFamilies(fontFamilies());
    font.setPixelSize(size);
    font.setWeight(weight);
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

QFont themeFont(TextStyle style) {
    switch (style) {
        case TextStyle::Title:
            return themeFont(17, QFont::Bold);
        case TextStyle::Row:
            return themeFont(16, QFont::Medium);
        case TextStyle::Detail:
            return themeFont(13);
        case TextStyle::Caption:
            return themeFont(11, QFont::Medium);
        case TextStyle::Section:
            break;
    }
    QFont font = themeFont(13, QFont::DemiBold);
    font.setLetterSpacing(QFont::AbsoluteSpacing, 0.4);
    return font;
}
