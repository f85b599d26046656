// A small picture for buttons, rows and bars.
#pragma once

#include <QImage>
#include <QString>

#include "platform/ui/theme.h"

// Either one of the stroked icons in `:/images/icons/`, tinted by whoever shows it, or a picture shown as it is.
class Icon {
  public:
    Icon() = default;
    Icon(const char* name) : m_name(QString::fromLatin1(name)) {}  // "folder" is :/images/icons/folder.svg
    Icon(const QString& name) : m_name(name) {}
    Icon(const QImage& picture) : m_picture(picture) {}

    bool isNull() const { return m_name.isEmpty() && m_picture.isNull(); }
    bool isTinted() const { return !m_name.isEmpty(); }
    const QString& name() const { return m_name; }

    // Fits into `rect`, centred, sharp at the painter's resolution.
    void paint(QPainter& painter, const QRectF& rect, const QColor& tint) const;
    bool operator==(const Icon& other) const;

  private:
    QString m_name;
    QImage m_picture;
};
