#pragma once

#include <QObject>
#include <QSize>

class PlayViewController;
class TvOutImage;

// Where the film of a playback screen is seen: on the device, on a second screen or by a cast receiver. While it is
// elsewhere, the device says where and is the remote control. It goes before its screen's views do.
class PlayOutput : public QObject {
    Q_OBJECT
  public:
    explicit PlayOutput(PlayViewController& screen);
    ~PlayOutput() override;

    bool inTvoutMode() const { return inTvoutMode_; }
    void enableTvout(bool on, QSize screenMode = {});  // nothing without a second screen

    bool isCastType() const;
    bool isCasting() const;
    void enableChromeCastout(bool on);

  signals:
    void changed();  // one of the above, or what there is to choose from

  private:
    void cableDidConnect();
    void movePicture(bool out);
    void refresh();

    PlayViewController& screen_;
    TvOutImage* tvOutImage_;
    bool inTvoutMode_ = false;
};
