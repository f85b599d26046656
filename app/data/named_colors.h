// The colours that settings keep by their names.
#pragma once

#include <QColor>
#include <QString>

QColor colourNamed(const QString& name, const QColor& otherwise = Qt::white);
