// The look that all controls share: eight colours, a few text styles and measures.
#pragma once

#include <QColor>
#include <QFont>
#include <QObject>

class QWidget;

struct Palette {
    QColor background{0x0d, 0x0f, 0x13};  // behind panes
    QColor pane{0x15, 0x18, 0x1e};
    QColor raised{0x1d, 0x21, 0x29};  // fields, buttons, cards
    QColor line{0x26, 0x2b, 0x35};
    QColor text{0xf1, 0xf3, 0xf6};
    QColor secondary{0x98, 0xa1, 0xb0};
    QColor accent{0xff, 0x7a, 0x59};
    QColor selection{0xff, 0x7a, 0x59, 36};

    // White on translucent black, for what lies over a film; the accent stays.
    Palette overFilm() const;
    bool operator==(const Palette&) const = default;
};

// Danger is for what lies behind white text, Warning for texts and icons themselves.
enum class ColorRole { Background, Pane, Raised, Line, Text, Secondary, Accent, Selection, Danger, Warning, None };

// A colour given by its role, which follows the theme, or as it is.
class ThemeColor {
  public:
    ThemeColor(ColorRole role) : role_(role) {}
    ThemeColor(const QColor& color) : role_(ColorRole::None), color_(color) {}
    ThemeColor(Qt::GlobalColor color) : ThemeColor(QColor(color)) {}

    // What to paint with in `widget`: the nearest view with colours of its own decides, else the theme.
    QColor in(const QWidget* widget) const;
    bool isNone() const { return role_ == ColorRole::None && !color_.isValid(); }
    bool operator==(const ThemeColor&) const = default;

  private:
    ColorRole role_;
    QColor color_;
};

QColor readableOn(const QColor& fill);  // black or white, whichever can be read better

// The theme in use. A change repaints everything at once.
class Theme : public QObject {
    Q_OBJECT
  public:
    static Theme& current();

    const Palette& palette() const { return palette_; }
    void setPalette(const Palette& palette);
    static const Palette& paletteOf(const QWidget* widget);

  signals:
    void changed();

  private:
    Theme();
    Palette palette_;
};

// Title 17 bold, Row 16, Detail 13, Section 13 semi-bold, Caption 11.
enum class TextStyle { Title, Row, Detail, Section, Caption };
QFont themeFont(TextStyle style);
QFont themeFont(int size, QFont::Weight weight = QFont::Normal);

namespace measure {
constexpr int unit = 4;
constexpr int margin = 16;
constexpr int row = 60;
constexpr int touch = 44;  // the least that a finger hits
constexpr int bar = 52;    // navigation bars
constexpr int icon = 24;
constexpr int radiusSmall = 8, radius = 12, radiusLarge = 16;
constexpr int narrow = 600;  // windows narrower than this are laid out as a phone
}  // namespace measure
