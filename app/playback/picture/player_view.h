#pragma once

#include <QImage>
#include <memory>

#include "app/playback/picture/picture_placement.h"
#include "platform/ui/view.h"

class VideoSurface;
struct shown_picture;

// The film. It keeps the picture that it shows, so it can be drawn again, cut otherwise or photographed at any time
// without asking the engine.
class PlayerView : public View {
    Q_OBJECT
  public:
    explicit PlayerView(QWidget* parent = nullptr);
    ~PlayerView() override;

    // Pictures are shown only between these two. The last that was missed comes at the start: a pause sends no other.
    void startPictures();
    void stopPictures() { updating_ = false; }

    void showPicture(std::shared_ptr<const shown_picture> picture);
    void clearPicture();  // black, until the next picture
    bool hasPicture() const { return picture_ != nullptr; }

    PictureAspect aspect() const { return aspect_; }
    void setAspect(PictureAspect aspect);
    void setFullScreen(bool fills);  // fills the view and is cut, or fits into it

    QRectF pictureRect() const;  // in this view; empty without a picture

    // The picture as it is, without the view's cuts; null before the first one.
    QImage currentPicture() const;

  protected:
    void layoutChildren() override;

  private:
    void draw();

    VideoSurface* surface_;
    std::shared_ptr<const shown_picture> picture_, missed_;
    PictureAspect aspect_ = PictureAspect::source;
    bool fills_ = false;
    bool updating_ = true;
};
