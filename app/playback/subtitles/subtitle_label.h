#pragma once

#include <QGlyphRun>
#include <QPainterPath>
#include <QPixmap>
#include <vector>

#include "platform/ui/view.h"

struct ass_event_t;

// What the visible events say, the newest one first, and signs in the picture last. Lines are separated by '\n'.
QString subtitleText(std::vector<ass_event_t> events);

// Subtitles over the film: bold, with an outline that holds on any picture, in lines of even length. Touches pass
// through. It is as wide as the film's view and as high as its text needs; in less height the text is smaller.
class SubtitleLabel : public View {
    Q_OBJECT
  public:
    explicit SubtitleLabel(QWidget* parent = nullptr);

    const QString& text() const { return text_; }
    void setText(const QString& text);
    double fontSize() const { return fontSize_; }
    void setFontSize(double size);
    void setTextColors(const QColor& text, const QColor& border);

    int heightForWidth(int width) const override;

  protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

  private:
    // The text's outlines in a label of that width. They are painted one by one: all at once takes five times as long,
    // and the film waits for it.
    struct Letters {
        int width = -1;
        std::vector<QPainterPath> paths;
        std::vector<std::pair<QPointF, QGlyphRun>> pictures;  // emoji, and where they stand
        double height = 0;
    };
    const Letters& letters(int width) const;
    QStringList lines(const QFont& font, int width) const;  // each in the direction of its paragraph
    void forgetLetters();

    QString text_;
    double fontSize_ = 30;
    QColor color_ = Qt::white, border_ = Qt::black;
    mutable Letters letters_;
    QPixmap rendered_;  // films repaint what lies over them all the time
};
