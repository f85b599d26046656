#include "app/player/subtitle_label.h"

#include <QPainter>
#include <QPainterPath>
#include <QTextLayout>
#include <cmath>

namespace {

constexpr int sideMargin = 24;

double borderOf(double fontSize) {
    return std::max(2.0, fontSize / 9);
}

// The lines that a width allows. Widths are in the font's units.
QStringList breakLines(const QString& paragraph, const QFont& font, double width, double* widest = nullptr) {
    QTextLayout layout(paragraph, font);
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.beginLayout();
    QStringList lines;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        lines << paragraph.mid(line.textStart(), line.textLength()).trimmed();
        if (widest) *widest = std::max(*widest, line.naturalTextWidth());
    }
    layout.endLayout();
    return lines;
}

// A long line with a single word below it is harder to read than two of the same length.
QStringList balancedLines(const QString& paragraph, const QFont& font, double width) {
    QStringList lines = breakLines(paragraph, font, width);
    if (lines.size() < 2) return lines;
    double enough = width, tooLittle = width / 2;
    while (enough - tooLittle > 4) {
        const double middle = (enough + tooLittle) / 2;
        const QStringList tried = breakLines(paragraph, font, middle);
        if (tried.size() > lines.size()) {
            tooLittle = middle;
        } else {
            enough = middle;
            lines = tried;
        }
    }
    return lines;
}

}  // namespace

SubtitleLabel::SubtitleLabel(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

void SubtitleLabel::setText(const QString& text) {
    if (text_ == text) return;
    text_ = text;
    render();
}

void SubtitleLabel::setFontSize(double size) {
    if (fontSize_ == size) return;
    fontSize_ = size;
    render();
}

void SubtitleLabel::setTextColors(const QColor& text, const QColor& border) {
    color_ = text;
    border_ = border;
    render();
}

QFont SubtitleLabel::textFont() const {
    QFont font = themeFont(30, QFont::Bold);
    font.setPixelSize(std::max(1, int(std::lround(fontSize_))));
    return font;
}

QStringList SubtitleLabel::lines(int width) const {
    QStringList result;
    if (text_.isEmpty()) return result;
    for (const QString& paragraph : text_.split('\n'))
        result += balancedLines(paragraph, textFont(), std::max(1, width - 2 * sideMargin));
    return result;
}

int SubtitleLabel::heightForWidth(int width) const {
    if (text_.isEmpty()) return 0;
    return int(std::ceil(lines(width).size() * QFontMetricsF(textFont()).lineSpacing() + 2 * borderOf(fontSize_)));
}

void SubtitleLabel::render() {
    rendered_ = {};
    update();
}

void SubtitleLabel::resizeEvent(QResizeEvent*) {
    render();
}

void SubtitleLabel::paintEvent(QPaintEvent*) {
    if (text_.isEmpty() || size().isEmpty()) return;
    if (rendered_.isNull()) {
        rendered_ = QPixmap(size() * devicePixelRatioF());
        rendered_.setDevicePixelRatio(devicePixelRatioF());
        rendered_.fill(Qt::transparent);
        const QFont font = textFont();
        const QFontMetricsF metrics(font);
        const double border = borderOf(fontSize_);
        QPainterPath path;
        double baseline = border + metrics.ascent();
        for (const QString& line : lines(width())) {
            path.addText((width() - metrics.horizontalAdvance(line)) / 2, baseline, font, line);
            baseline += metrics.lineSpacing();
        }
        path.setFillRule(Qt::WindingFill);
        QPainter painter(&rendered_);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.strokePath(path, QPen(border_, 2 * border, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.fillPath(path, color_);
    }
    QPainter(this).drawPixmap(0, 0, rendered_);
}
