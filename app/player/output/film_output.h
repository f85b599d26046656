#pragma once

#include <QObject>
#include <QSize>

class PlaybackViewController;
class TvOutImage;

// Where the film of a playback screen is seen: on the device, on a second screen or by a cast receiver. While it is
// elsewhere, the device says where and is the remote control. It goes before its screen's views do.
class FilmOutput : public QObject {
    Q_OBJECT
  public:
    explicit FilmOutput(PlaybackViewController& screen);
    ~FilmOutput() override;

    bool isOnSecondScreen() const { return isOnSecondScreen_; }
    void setOnSecondScreen(bool on, QSize screenMode = {});  // nothing without a second screen

    bool canCast() const;
    bool isCasting() const;
    void setCasting(bool on);

  signals:
    void changed();  // one of the above, or what there is to choose from

  private:
    void cableDidConnect();
    void movePicture(bool out);
    void refresh();

    PlaybackViewController& screen_;
    TvOutImage* tvOutImage_;
    bool isOnSecondScreen_ = false;
};
