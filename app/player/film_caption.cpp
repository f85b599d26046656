#include "app/player/film_caption.h"

#include <QPainter>

FilmCaption::FilmCaption(TextStyle style, QWidget* parent) : Label(QString(), style, parent) {
    setColors(Theme::current().palette().overFilm());
    setColor(ColorRole::Text);
    setAlignment(Qt::AlignCenter);
}

void FilmCaption::paintEvent(QPaintEvent* event) {
    if (text().isEmpty()) return;
    const double wide = std::min(sizeHint().width() + 2 * measure::margin, width());
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(ThemeColor(ColorRole::Pane).in(this));
    painter.drawRoundedRect(QRectF((width() - wide) / 2, 0, wide, height()), measure::radius, measure::radius);
    painter.end();
    Label::paintEvent(event);
}
