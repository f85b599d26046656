#pragma once

#include <QImage>

struct AVFrame;

// A decoded picture in any of FFmpeg's formats, brought to this size. Null if that can't be done. Any thread.
QImage imageOf(const AVFrame& frame, QSize size);
