#pragma once

#include <QImage>
#include <QString>

struct AVFormatContext;

// What files of music say about themselves in places where FFmpeg doesn't look, or looks in some versions only. They
// wait for the disk.

// APEv2 at the end of an MP3, and ID3 in a WAV. They join the file's tags, and replace none.
void addExtraTags(AVFormatContext& context, const QString& path);
// Of a file that has no other cover. Null if there is none.
QImage webpCover(const QString& path);
