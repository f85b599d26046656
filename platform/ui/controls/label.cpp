#include "platform/ui/controls/label.h"

#include <QPainter>
#include <QRegularExpression>
#include <QTextLayout>

#include "platform/foundation/main_thread.h"

namespace {

struct Line {
    QString text;
    double width;
};

// What there is room for on the last line: by all means the beginning of what counts, if that is on it.
QString shortened(const QString& rest, qsizetype counts, const QFontMetricsF& metrics, Qt::TextElideMode elide,
                  int width) {
    constexpr QChar dots(0x2026);
    const QString part = metrics.elidedText(rest, elide, width);
    if (counts <= 0) return part;
    const qsizetype cut = part.indexOf(dots), afterCut = rest.size() - (part.size() - cut - 1);
    qsizetype end = counts;
    while (end < rest.size() && rest[end].isLetterOrNumber()) ++end;
    if (end <= cut || counts >= afterCut) return part;
    return metrics.elidedText(dots + rest.mid(counts), elide, width);
}

// At most `maximum` lines (0: as many as it takes); the last one says by "..." that something is missing.
QList<Line> breakLines(const QString& text, const QFont& font, int width, int maximum, Qt::TextElideMode elide,
                       qsizetype counts = 0) {
    QList<Line> lines;
    const QFontMetricsF metrics(font);
    for (const QString& paragraph : text.split('\n')) {
        QTextLayout layout(paragraph, font);
        QTextOption option;
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        layout.beginLayout();
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            line.setLineWidth(width);
            QString part = paragraph.mid(line.textStart(), line.textLength());
            if (maximum > 0 && lines.size() == maximum - 1 && line.textStart() + line.textLength() < paragraph.size()) {
                part = shortened(paragraph.mid(line.textStart()), counts - line.textStart(), metrics, elide, width);
            }
            while (part.endsWith(' ')) part.chop(1);
            lines.append({part, metrics.horizontalAdvance(part)});
            if (maximum > 0 && lines.size() == maximum) break;
        }
        layout.endLayout();
        if (maximum > 0 && lines.size() >= maximum) break;
    }
    return lines;
}

// Lines of about the same length: no single word is left over at the end.
QList<Line> breakEvenly(const QString& text, const QFont& font, int width) {
    QList<Line> lines = breakLines(text, font, width, 0, Qt::ElideNone);
    if (lines.size() < 2 || lines.size() > 4) return lines;
    for (int low = width / 2, high = width; high - low > 4;) {
        const int middle = (low + high) / 2;
        const QList<Line> narrower = breakLines(text, font, middle, 0, Qt::ElideNone);
        if (narrower.size() == lines.size()) {
            lines = narrower;
            high = middle;
        } else {
            low = middle;
        }
    }
    return lines;
}

double figureWidth(const QFontMetricsF& metrics) {
    double widest = 0;
    for (char figure = '0'; figure <= '9'; ++figure) {
        widest = std::max(widest, metrics.horizontalAdvance(QLatin1Char(figure)));
    }
    return widest;
}

// Each figure by itself, and what stands between them in one piece: letters may join, and one sign may take several
// characters. What is written from the right, figures and all, has an order that only the whole text tells.
QStringList tabularPieces(const QString& text) {
    static const QRegularExpression aroundFigures("(?<=\\d)(?!\\p{M})|(?=\\d(?!\\p{M}))");
    const auto comesFromRight = [](QChar c) { return c.direction() == QChar::DirR || c.direction() == QChar::DirAL; };
    return std::ranges::any_of(text, comesFromRight) ? QStringList(text)
                                                     : text.split(aroundFigures, Qt::SkipEmptyParts);
}

bool isFigure(const QString& piece) {
    return piece.size() == 1 && piece[0].isDigit();
}

double tabularWidth(const QString& text, const QFontMetricsF& metrics) {
    const double figure = figureWidth(metrics);
    double width = 0;
    for (const QString& piece : tabularPieces(text))
        width += isFigure(piece) ? figure : metrics.horizontalAdvance(piece);
    return width;
}

void drawTabular(QPainter& painter, QPointF baseline, const QString& text) {
    const QFontMetricsF metrics(painter.font());
    const double figure = figureWidth(metrics);
    for (const QString& piece : tabularPieces(text)) {
        const double own = metrics.horizontalAdvance(piece);
        const double room = isFigure(piece) ? figure : own;
        painter.drawText(baseline + QPointF((room - own) / 2, 0), piece);
        baseline.rx() += room;
    }
}

}  // namespace

Label::Label(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    View::setFont(themeFont(TextStyle::Row));
}

Label::Label(const QString& text, TextStyle style, QWidget* parent) : Label(parent) {
    setTextStyle(style);
    setText(text);
}

void Label::setText(const QString& text) {
    MainThread::assertCurrent();
    if (text_ == text) return;
    text_ = text;
    setAccessibleName(text);
    updateGeometry();
    update();
}

void Label::setTextStyle(TextStyle style) {
    setFont(themeFont(style));
    if (style != TextStyle::Title && style != TextStyle::Row) setColor(ColorRole::Secondary);
}

void Label::setFont(const QFont& font) {
    if (this->font() == font) return;
    View::setFont(font);
    updateGeometry();
    update();
}

void Label::setColor(const ThemeColor& color) {
    if (color_ == color) return;
    color_ = color;
    update();
}

void Label::setHighlightedColor(const ThemeColor& color) {
    highlightedColor_ = color;
    update();
}

void Label::setHighlighted(bool highlighted) {
    if (highlighted_ == highlighted) return;
    highlighted_ = highlighted;
    update();
}

void Label::setAlignment(Qt::Alignment alignment) {
    if (!(alignment & Qt::AlignVertical_Mask)) alignment |= Qt::AlignVCenter;
    alignment_ = alignment;
    update();
}

void Label::setLines(int lines) {
    if (lines_ == lines) return;
    lines_ = lines;
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    policy.setHeightForWidth(lines != 1);
    setSizePolicy(policy);
    updateGeometry();
    update();
}

void Label::setElide(Qt::TextElideMode mode) {
    elide_ = mode;
    update();
}

void Label::setCounts(int from) {
    if (counts_ == from) return;
    counts_ = from;
    update();
}

void Label::setTabular(bool tabular) {
    tabular_ = tabular;
    updateGeometry();
    update();
}

QSize Label::sizeHint() const {
    const QFontMetricsF metrics(font());
    double width = 0;
    int lines = 0;
    for (const QString& line : text_.split('\n')) {
        width = std::max(width, tabular_ ? tabularWidth(line, metrics) : metrics.horizontalAdvance(line));
        ++lines;
    }
    if (lines_ > 0) lines = std::min(lines, lines_);
    return {int(std::ceil(width)), int(std::ceil(metrics.height() * lines))};
}

QSize Label::minimumSizeHint() const {
    return {0, QFontMetrics(font()).height()};
}

int Label::heightForWidth(int width) const {
    const int lines = breakLines(text_, font(), width, lines_, elide_).size();
    return int(std::ceil(QFontMetricsF(font()).height() * lines));
}

int Label::textWidth(const QString& text, const QFont& font) {
    return int(std::ceil(QFontMetricsF(font).horizontalAdvance(text)));
}

void Label::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    paintText(rect());
}

void Label::paintText(const QRect& area) {
    if (text_.isEmpty()) return;
    QPainter painter(this);
    painter.setFont(font());
    // Each line in the order of the whole text: a name in Arabic reads from the right, figures and all. What takes any
    // number of lines is a message, which may begin with such a name.
    painter.setLayoutDirection(lines_ > 0 && text_.isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight);
    const QFontMetricsF metrics(font());
    QList<Line> lines;
    const double whole = tabular_ ? tabularWidth(text_, metrics) : metrics.horizontalAdvance(text_);
    // Half a point too little is no reason to cut a word, or to wrap.
    if (whole <= area.width() + 1 && (lines_ == 1 || !text_.contains('\n'))) {
        lines.append({text_, whole});
    } else if (lines_ == 1) {
        const QString text = metrics.elidedText(text_, elide_, area.width());
        lines.append({text, metrics.horizontalAdvance(text)});
    } else if (lines_ == 0 && alignment_ & Qt::AlignHCenter) {
        lines = breakEvenly(text_, font(), area.width());
    } else {
        lines = breakLines(text_, font(), area.width(), lines_, elide_, counts_);
    }
    const double height = lines.size() * metrics.height();
    double y = area.top();
    if (alignment_ & Qt::AlignVCenter) y += (area.height() - height) / 2;
    if (alignment_ & Qt::AlignBottom) y += area.height() - height;
    QColor color = (highlighted_ ? highlightedColor_ : color_).in(this);
    if (!isEnabled()) color.setAlphaF(color.alphaF() * 0.4F);
    for (const Line& line : lines) {
        double x = area.left();
        if (alignment_ & Qt::AlignHCenter) x += (area.width() - line.width) / 2;
        if (alignment_ & Qt::AlignRight) x += area.width() - line.width;
        const QPointF baseline(x, std::round(y + metrics.ascent()));
        painter.setPen(color);
        tabular_ ? drawTabular(painter, baseline, line.text) : painter.drawText(baseline, line.text);
        y += metrics.height();
    }
}
