#include "app/playback/subtitles/subtitle_label.h"

#include <QPainter>
#include <QRawFont>
#include <QTextLayout>
#include <algorithm>
#include <cmath>

#include "engine/subtitles/markup.h"
#include "engine/subtitles/subtitles.h"

namespace {

constexpr int sideMargin = 24;
constexpr qsizetype mostEvents = 3;
constexpr size_t longestText = 1024;
constexpr QChar leftToRightMark(0x200E), rightToLeftMark(0x200F);

double borderOf(double fontSize) {
    return std::max(2.0, fontSize / 9);
}

// The lines that a width allows. None where a word is wider, unless it may be broken.
QStringList breakLines(const QString& paragraph, const QFont& font, double width, bool breaksWords) {
    QTextLayout layout(paragraph, font);
    QTextOption option;
    option.setWrapMode(breaksWords ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::WordWrap);
    layout.setTextOption(option);
    layout.beginLayout();
    QStringList lines;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        lines << paragraph.mid(line.textStart(), line.textLength()).trimmed();
        if (!breaksWords && line.naturalTextWidth() > width) return {};
    }
    layout.endLayout();
    return lines;
}

// A long line with a single word below it is harder to read than two of the same length.
QStringList balancedLines(const QString& paragraph, const QFont& font, double width) {
    QStringList lines = breakLines(paragraph, font, width, true);
    if (lines.size() < 2) return lines;
    double enough = width, tooLittle = width / 2;
    while (enough - tooLittle > 4) {
        const double middle = (enough + tooLittle) / 2;
        const QStringList tried = breakLines(paragraph, font, middle, false);
        if (tried.isEmpty() || tried.size() > lines.size()) {
            tooLittle = middle;
        } else {
            enough = middle;
            lines = tried;
        }
    }
    return lines;
}

// An Arabic line may begin with a Latin name or have a long one, and an English one may quote an Arabic word. Behind
// its first word, an English line goes on in small letters, and a name doesn't.
bool readsFromRight(const QString& paragraph) {
    int right = 0, left = 0;
    for (const QString& word : paragraph.split(' '))
        (word.isRightToLeft() ? right : left) += std::ranges::any_of(word, [](QChar c) { return c.isLetter(); });
    const auto latin = std::ranges::find_if(paragraph, [](QChar c) { return c.direction() == QChar::DirL; });
    const bool hasName = latin != paragraph.end() && latin->isUpper();
    return right > 0 && (right >= left || (paragraph.isRightToLeft() && hasName));
}

// A line's letters as they stand beside each other, around x = 0 and above and below the baseline.
struct Line {
    std::vector<QPainterPath> outlines;
    std::vector<QGlyphRun> pictures;
    QRectF bounds;
};

// Emoji are. They have no outlines, and once Qt has been asked for one, it no longer draws them at all.
bool isMadeOfPictures(const QRawFont& font) {
    return !font.fontTable("CBLC").isEmpty();
}

Line lettersOf(const QString& text, const QFont& font) {
    QTextLayout layout(text, font);
    layout.beginLayout();
    QTextLine line = layout.createLine();
    line.setNumColumns(int(text.size()));
    layout.endLayout();
    const QPointF origin(line.naturalTextRect().center().x(), line.ascent());
    Line letters;
    for (QGlyphRun run : layout.glyphRuns()) {
        const QRawFont face = run.rawFont();
        const QList<quint32> glyphs = run.glyphIndexes();
        QList<QPointF> places = run.positions();
        for (QPointF& place : places) place -= origin;
        if (isMadeOfPictures(face)) {
            run.setPositions(places);
            for (qsizetype i = 0; i < glyphs.size(); ++i)
                letters.bounds |= face.boundingRect(glyphs[i]).translated(places[i]);
            letters.pictures.push_back(run);
            continue;
        }
        for (qsizetype i = 0; i < glyphs.size(); ++i) {
            QPainterPath outline = face.pathForGlyph(glyphs[i]).translated(places[i]);
            if (outline.isEmpty()) continue;
            outline.setFillRule(Qt::WindingFill);
            letters.bounds |= outline.boundingRect();
            letters.outlines.push_back(std::move(outline));
        }
    }
    return letters;
}

// The shape of pictures, grown to all sides by `distance`.
void drawAround(QPainter& painter, const std::vector<std::pair<QPointF, QGlyphRun>>& pictures, const QColor& color,
                double distance) {
    QImage shape(painter.device()->width(), painter.device()->height(), QImage::Format_ARGB32_Premultiplied);
    shape.setDevicePixelRatio(painter.device()->devicePixelRatioF());
    shape.fill(Qt::transparent);
    QPainter inside(&shape);
    inside.setTransform(painter.transform());
    for (const auto& [place, run] : pictures) inside.drawGlyphRun(place, run);
    inside.resetTransform();
    inside.setCompositionMode(QPainter::CompositionMode_SourceIn);
    inside.fillRect(shape.rect(), color);
    inside.end();

    painter.save();
    distance *= painter.transform().m11();
    painter.resetTransform();
    constexpr int sides = 16;
    for (int i = 0; i < sides; ++i) {
        const double angle = 2 * M_PI * i / sides;
        painter.drawImage(QPointF(std::cos(angle), std::sin(angle)) * distance, shape);
    }
    painter.restore();
}

// Has it a place of its own in the picture, which means nothing where all texts stand together?
bool isSign(const ass_event_t& event) {
    return event.Text.find("\\pos(") != std::string::npos || event.Text.find("\\move(") != std::string::npos;
}

}  // namespace

QString subtitleText(std::vector<ass_event_t> events) {
    std::stable_sort(events.begin(), events.end(),
                     [](const ass_event_t& a, const ass_event_t& b) { return a.Start > b.Start; });
    QStringList spoken, signs;
    for (const ass_event_t& event : events) {
        QStringList& texts = isSign(event) ? signs : spoken;
        if (texts.size() > mostEvents) continue;
        const std::string plain = ass_plain_text(event.Text);
        const std::string_view text = cut_at_character(plain, longestText);
        const QString words = QString::fromUtf8(text.data(), qsizetype(text.size()));
        if (!words.isEmpty() && !spoken.contains(words) && !signs.contains(words)) texts << words;
    }
    // Some films set songs letter by letter, and draw pictures with hundreds of texts.
    if (signs.size() > mostEvents) signs.clear();
    return (spoken + signs).mid(0, mostEvents).join('\n');
}

SubtitleLabel::SubtitleLabel(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

void SubtitleLabel::setText(const QString& text) {
    if (text_ == text) return;
    text_ = text;
    forgetLetters();
}

void SubtitleLabel::setFontSize(double size) {
    if (fontSize_ == size) return;
    fontSize_ = size;
    forgetLetters();
}

void SubtitleLabel::setTextColors(const QColor& text, const QColor& border) {
    color_ = text;
    border_ = border;
    forgetLetters();
}

QStringList SubtitleLabel::lines(const QFont& font, int width) const {
    QStringList result;
    for (const QString& paragraph : text_.split('\n')) {
        const QChar mark = readsFromRight(paragraph) ? rightToLeftMark : leftToRightMark;
        for (const QString& line : balancedLines(paragraph, font, std::max(1, width - 2 * sideMargin)))
            result += mark + line;
    }
    return result;
}

const SubtitleLabel::Letters& SubtitleLabel::letters(int width) const {
    if (letters_.width == width) return letters_;
    QFont font = themeFont(30, QFont::Bold);
    font.setPixelSize(std::max(1, int(std::lround(fontSize_))));
    const QFontMetricsF metrics(font);
    const double border = borderOf(fontSize_);
    letters_ = {.width = width};
    double baseline = 0, below = 0;  // the last line's, and how far it reaches below that
    for (const QString& text : lines(font, width)) {
        const Line line = lettersOf(text, font);
        // Some scripts put marks far above and below their letters.
        const double above = std::max(metrics.ascent(), -line.bounds.top());
        baseline += baseline == 0 ? border + above : std::max(metrics.lineSpacing(), below + above);
        below = std::max(metrics.descent(), line.bounds.bottom());
        const QPointF place(width / 2., baseline);
        for (const QPainterPath& letter : line.outlines) letters_.paths.push_back(letter.translated(place));
        for (const QGlyphRun& pictures : line.pictures) letters_.pictures.emplace_back(place, pictures);
    }
    letters_.height = baseline + below + border;
    return letters_;
}

int SubtitleLabel::heightForWidth(int width) const {
    return text_.isEmpty() ? 0 : int(std::ceil(letters(width).height));
}

void SubtitleLabel::forgetLetters() {
    letters_ = {};
    rendered_ = {};
    update();
}

void SubtitleLabel::resizeEvent(QResizeEvent*) {
    rendered_ = {};
}

void SubtitleLabel::paintEvent(QPaintEvent*) {
    if (text_.isEmpty() || size().isEmpty()) return;
    if (rendered_.isNull()) {
        rendered_ = QPixmap(size() * devicePixelRatioF());
        rendered_.setDevicePixelRatio(devicePixelRatioF());
        rendered_.fill(Qt::transparent);
        const auto& [width, paths, pictures, needed] = letters(this->width());
        QPainter painter(&rendered_);
        painter.setRenderHint(QPainter::Antialiasing);
        if (const double part = height() / needed; part < 1) {
            painter.translate((1 - part) * width / 2, 0);
            painter.scale(part, part);
        }
        const QPen border(border_, 2 * borderOf(fontSize_), Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin);
        for (const QPainterPath& letter : paths) painter.strokePath(letter, border);
        if (!pictures.empty()) {  // a dark one would be lost in a dark border
            drawAround(painter, pictures, border_, borderOf(fontSize_));
            drawAround(painter, pictures, color_, borderOf(fontSize_) / 3);
        }
        for (const QPainterPath& letter : paths) painter.fillPath(letter, color_);
        for (const auto& [place, run] : pictures) painter.drawGlyphRun(place, run);
    }
    QPainter(this).drawPixmap(0, 0, rendered_);
}
