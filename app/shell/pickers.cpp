/*
 * Builds the lists that settings offer, one function for each. Entries are fixed texts or come
 * from the encodings and themes, and functions turn them into shown texts or icons. Fields left
 * out keep their defaults: texts are localized entries, there is no icon, and the list closes
 * after a choice.
 */
#include <QPainter>

#include "app/data/named_colors.h"
#include "app/shell/picker_view_controller.h"
#include "app/shell/theme_manager.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_encoding.h"

namespace {

QStringList encodingNames() {
    QStringList names;
    for (const TextEncoding& encoding : TextEncodings::all()) names.append(QString::fromLatin1(encoding.name));
    return names;
}

// A disc in this colour, with a ring that keeps it visible on any background, and a smaller one on it.
Icon disc(const QColor& color, const QColor& inner = Qt::transparent) {
    constexpr int size = 96;
    QImage picture(size, size, QImage::Format_ARGB32_Premultiplied);
    // A new QImage holds arbitrary pixels, so it has to be cleared before anything is drawn.
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(128, 134, 146), 4));
    painter.setBrush(color);
    // The outline runs from 14 to 82 in both directions. The pen is 4 wide and centred on it, so
    // the ring reaches from 12 to 84 and stays inside the 96 pixels.
    painter.drawEllipse(QRectF(14, 14, size - 28, size - 28));
    painter.setPen(Qt::NoPen);
    painter.setBrush(inner);
    // From 34 to 62, thus 28 across and centred in the larger disc. The default transparent brush
    // leaves that one as it is.
    painter.drawEllipse(QRectF(34, 34, size - 68, size - 68));
    return picture;
}

// The English names are both what is stored and what colourNamed() gets; the empty function makes
// textOf() localize them for display only.
Picker colors(const char* title) {
    return {localized(title),
            {"Red", "Green", "Blue", "White", "Black", "Yellow", "Cyan", "Magenta", "Orange", "Purple"},
            {},
            [](const QString& name) { return disc(colourNamed(name)); }};
}

}  // namespace

namespace pickers {

Picker subtitleEncoding() {
    return {localized("Encoding"), QStringList{"Auto Detect"} + encodingNames(), TextEncodings::shownName};
}

Picker fileNameEncoding() {
    return {localized("Encoding"), encodingNames(), TextEncodings::shownName};
}

Picker subtitleColor() {
    return colors("Subtitle Color");
}
Picker subtitleBorderColor() {
    return colors("Subtitle Border Color");
}

// Entries are bare digits, so a setting that holds a number can take them: "20" is shown as 20 MB
// and can be stored as 20.
Picker cacheSize() {
    return {localized("Cache Size"), {"0", "2", "5", "10", "20", "40", "60", "80", "100"}, [](const QString& entry) {
                return localized("%1 MB").arg(entry);
            }};
}

Picker rtspProtocol() {
    return {localized("RTSP"), {"Use RTP over RTSP(TCP)", "Use RTP over RTSP(UDP)"}};
}
Picker mmsProtocol() {
    return {localized("MMS(For FFmpeg)"), {"Use TCP", "Use HTTP"}};
}
Picker seekInterval() {
    return {localized("Simple Seek Interval"), {"5 SEC", "10 SEC", "30 SEC", "1 MIN"}};
}
Picker seekGesture() {
    return {localized("Gesture Of Seek"), {"Disabled", "Simple Seek", "Slide Seek"}};
}

// The list stays open, and after a tap its mark follows the theme manager's current theme, not
// simply the tapped name.
Picker theme() {
    return {localized("Theme Color"),
            ThemeManager::themeNames(),
            {},
            [](const QString& name) {
                return disc(ThemeManager::paletteOf(name).pane, ThemeManager::paletteOf(name).accent);
            },
            true,
            [] { return ThemeManager::shared().currentTheme(); }};
}

Picker slideTime() {
    return {localized("Photo Slide Time"), {"1", "2", "3", "4", "5", "6"}, [](const QString& entry) {
                return localized("%1s").arg(entry);
            }};
}

}  // namespace pickers
