#pragma once

#include <optional>

#include "app/player/seek_bar.h"
#include "platform/ui/controls/button.h"

// Everything that lies over the film: buttons, seek bar, volume, title, on translucent panels. It only shows and places
// them; the playback screen decides what they do.
//
// The user chooses between two layouts, simple (controls around the film) and classic (everything at the edges). Small
// windows get one of their own: nothing beside the film, everything in reach of a thumb.
class PlayerControls : public View {
    Q_OBJECT
  public:
    explicit PlayerControls(QWidget* parent);

    Button* closeButton;
    Button* moreInfoButton;
    Button* playPauseButton;
    Button* backButton;
    Button* forwardButton;
    Button* prevButton;
    Button* nextButton;
    Button* playlistButton;      // goes on in the background
    Button* rotationLockButton;  // locks the rotation, where the screen turns
    Button* repeatModeButton;
    Button* ratioButton;
    Button* videoTrackButton;
    Button* audioTrackButton;
    Button* subtitleTrackButton;
    Button* deleteButton;
    Button* hardwareButton;  // between the system player and the engine, for items that have the choice
    Button* tvoutButton;
    Button* shareButton;
    SeekBar* seekView;
    Slider* volumeView;
    Label* movieTitleLabel;
    Label* itemNumberLabel;  // "3 / 12"

    // What "More" shows and hides. It begins with what one sees best for the first time; the classic layout always
    // shows everything.
    void setHidesExtraControls(bool hides);
    bool hidesExtraControls() const { return hidesExtraControls_.value_or(isSmall()); }

    void setSimple(bool simple);
    void setPaused(bool paused);
    void setTurns(bool turns);  // the screen turns with the device, and can be kept from it

    void setOffersHardware(bool offers);

    // What the bar does while a finger scrubs.
    void showScrubbingSpeed();
    void setScrubbingSpeed(double rate);
    void hideScrubbingSpeed();

    QList<Button*> buttons() const;
    bool isAtSide(const QWidget* button) const;  // on one of the panels beside the film
    // The room between the bars, for panels that come and go.
    QRect freeArea() const { return freeArea_; }

  signals:
    void freeAreaChanged();

  protected:
    void layoutChildren() override;

  private:
    enum class Panel { top, bottom, left, right, topLeft, topRight, bottomLeft, bottomRight, count };

    template <class Kind = Button>
    Button* addButton(const char* icon, const char* name);
    void place(Panel panel, const QRect& rect, int radius = measure::radiusLarge);
    void placeRow(const QRect& area, const QList<QWidget*>& views);
    void placeColumn(const QRect& area, const QList<QWidget*>& views);
    QList<QWidget*> useful(QList<QWidget*> views) const;  // of these, what does something here
    bool isSmall() const;
    void layoutSimple();
    void layoutClassic();
    void layoutSmall();
    int layoutTopBar(const QRect& bar, bool titleBelow = false);

    bool simple_ = false;
    std::optional<bool> hidesExtraControls_;
    bool scrubbing_ = false;
    bool turns_ = false, offersHardware_ = false;
    View* panels_[int(Panel::count)];
    Label* speedScrubbingLabel_;
    Label* speedScrubbingTipLabel_;
    View* volumeIcon_;
    QList<QWidget*> placed_;  // what this layout shows
    QRect freeArea_;
};
