#pragma once

#include <QImage>
#include <QRect>

#include "platform/media/pictures/frame_image.h"

class ScreenColours;
struct shown_picture;

// Turns pictures of a film into images, with the film's own range and colours. Quick when size and format stay.
class PictureConverter {
  public:
    // This part of the picture (its corner at even numbers) at this size. The image is written again by the next call
    // unless somebody still holds a copy. Null when the size is absurd or memory runs out.
    const QImage& convert(const shown_picture& picture, const QRect& part, QSize size);

  private:
    FrameImages images_;
};

// What becomes of its red, green and blue; null when they go to the screen as they are.
const ScreenColours* screenColoursFor(const shown_picture& picture);
