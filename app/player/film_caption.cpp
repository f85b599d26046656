#include "app/player/film_caption.h"

#include <QPainter>

FilmCaption::FilmCaption(TextStyle style, QWidget* parent) : Label(QString(), style, parent) {
    setColors(Theme::current().palette().overFilm());
    setColor(ColorRole::Text);
    setAlignment(Qt::AlignCenter);
    setLines(0);
}

int FilmCaption::heightForWidth(int width) const {
    const int more = Label::heightForWidth(width - 2 * measure::margin) - minimumSizeHint().height();
    return usualHeight + std::max(0, more);
}

void FilmCaption::placeBelowCentre(const QRect& film) {
    const int width = film.width() - 2 * measure::margin;
    setGeometry(measure::margin, film.center().y() + 28, width, heightForWidth(width));
}

void FilmCaption::paintEvent(QPaintEvent*) {
    if (text().isEmpty()) return;
    const double wide = std::min(sizeHint().width() + 2 * measure::margin, width());
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(ThemeColor(ColorRole::Pane).in(this));
    painter.drawRoundedRect(QRectF((width() - wide) / 2, 0, wide, height()), measure::radius, measure::radius);
    painter.end();
    paintText(rect().adjusted(measure::margin, 0, -measure::margin, 0));
}
