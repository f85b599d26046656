#include "app/player/output/tv_out_image.h"

TvOutImage::TvOutImage(QWidget* parent) : View(parent), icon_(new ImageView(this)), label_(new Label(this)) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setColors(Theme::current().palette().overFilm());
    label_->setColor(ColorRole::Secondary);
    label_->setAlignment(Qt::AlignCenter);
}

void TvOutImage::tell(const Icon& icon, const QString& where) {
    icon_->setIcon(icon);
    label_->setText(where);
}

void TvOutImage::layoutChildren() {
    constexpr int line = 32;
    const int side = std::clamp(height() - 2 * line, 0, 96), top = (height() - side - line) / 2;
    icon_->setGeometry((width() - side) / 2, top, side, side);
    label_->setGeometry(measure::margin, top + side, width() - 2 * measure::margin, line);
}
