// A small picture for buttons, rows and bars.
#pragma once

#include <QImage>
#include <QString>

#include "platform/ui/theme.h"

class QPainter;

// Either one of the stroked icons in `:/images/icons/`, tinted by whoever shows it, or a picture shown as it is.
class Icon {
  public:
    Icon() = default;
    Icon(const char* name) : name_(QString::fromLatin1(name)) {}  // "folder" is :/images/icons/folder.svg
    Icon(const QString& name) : name_(name) {}
    Icon(const QImage& picture) : picture_(picture) {}

    bool isNull() const { return name_.isEmpty() && picture_.isNull(); }
    bool isTinted() const { return !name_.isEmpty(); }
    const QString& name() const { return name_; }

    // Fits into `rect`, centred, sharp at the painter's resolution.
    void paint(QPainter& painter, const QRectF& rect, const QColor& tint) const;
    bool operator==(const Icon& other) const;

  private:
    QString name_;
    QImage picture_;
};
