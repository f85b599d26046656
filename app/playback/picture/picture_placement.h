#pragma once

#include <QRectF>
#include <QSizeF>

// How the picture's shape is taken: as the film says, or forced.
enum class PictureAspect { source, square, fourToThree, sixteenToNine };

// Where a picture of this shape (width / height) lies in a view: all of it inside, or filling the view and cut at two
// sides.
QRectF picturePlacement(QSizeF view, double shape, bool fills);

// The shape to show: the forced one, else the film's, else that of its pixels.
double pictureShape(PictureAspect aspect, double filmAspect, QSize pixels);
