/*
 * Builds the controls over the film and arranges them in one of three layouts. The setters that
 * affect the arrangement only store a flag and ask for a new layout; layoutChildren() then picks
 * the layout from the window size and simple_. Each layout sets geometries and collects what it
 * uses in placed_, and afterwards the child widgets missing from that list are hidden. A control
 * that gets a geometry but isn't added to placed_ therefore stays invisible. The layouts also
 * compute freeArea_, whose changes are announced by a signal.
 */
#include "app/player/player_controls.h"

#include "platform/foundation/localization.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/single_tap_button.h"

namespace {

constexpr int margin = measure::margin;
constexpr int cell = 52;  // a button and the air around it
constexpr int barHeight = 56;
constexpr int tipHeight = 40, titleHeight = 18;
// Falling below either limit is enough for the small layout, so a wide window 500 high gets it
// too.
constexpr int smallWidth = measure::narrow, smallHeight = 520;

Label* addLabel(View* parent, TextStyle style) {
    auto* label = new Label(QString(), style, parent);
    label->setAlignment(Qt::AlignCenter);
    return label;
}

}  // namespace

PlayerControls::PlayerControls(QWidget* parent) : View(parent) {
    setTouchThrough(true);
    const auto takeColors = [this] { setColors(Theme::current().palette().overFilm()); };
    connect(&Theme::current(), &Theme::changed, this, takeColors);  // which may come while a song plays on
    takeColors();
    // The panels come before the controls because Qt stacks later siblings on top; created
    // afterwards, they would cover the buttons.
    for (View*& panel : panels_) panel = new FilmPanel(this);

    closeButton = addButton("close", "Close");
    moreInfoButton = addButton<SingleTapButton>("more", "More");
    playPauseButton = addButton("pause", "Pause");
    backButton = addButton("rewind", "Play backward");
    forwardButton = addButton("forward", "Play forward");
    prevButton = addButton("previous", "Previous track");
    nextButton = addButton("next", "Next track");
    playlistButton = addButton("background", "Background");
    playlistButton->setAccessibleDescription(localized("Play background"));
    rotationLockButton = addButton("lock", "lock rotation");
    repeatModeButton = addButton("repeat", "Playing mode");
    ratioButton = addButton("aspect", "Aspect Ratio");
    videoTrackButton = addButton<SingleTapButton>("speed", "Speed");
    audioTrackButton = addButton("audio-track", "Audio Track");
    subtitleTrackButton = addButton("subtitles", "Subtitle");
    deleteButton = addButton("delete", "Delete");
    hardwareButton = addButton("hardware", "Switch Hardware or Software Decoding");
    tvoutButton = addButton("external-screen", "TV Out");
    shareButton = addButton("share", "Share");
    shareButton->setAccessibleDescription(localized("Share screen to facebook twitter"));
    playPauseButton->setIconSize(36);
    for (Button* button : {backButton, forwardButton}) button->setRepeats(true);

    seekView = new SeekBar(this);
    volumeView = new Slider(this);
    volumeView->setAccessibleName(localized("Volume"));
    volumeView->setTrackColor(ColorRole::Text);
    auto* volumeIcon = new ImageView(this);
    volumeIcon->setIcon("audio", ColorRole::Secondary);
    volumeIcon_ = volumeIcon;

    movieTitleLabel = addLabel(this, TextStyle::Detail);
    movieTitleLabel->setColor(ColorRole::Text);
    itemNumberLabel = addLabel(this, TextStyle::Section);
    itemNumberLabel->setTabular(true);
    speedScrubbingLabel_ = addLabel(this, TextStyle::Section);
    speedScrubbingTipLabel_ = addLabel(this, TextStyle::Detail);
    speedScrubbingTipLabel_->setColor(ColorRole::Secondary);
    speedScrubbingTipLabel_->setText(localized("Slide your finger down to adjust the scrubbing rate."));
}

// Can be defined here because only the constructor uses it. The kind is lost in the returned
// pointer, and the new button belongs to this view as its parent.
template <class Kind>
Button* PlayerControls::addButton(const char* icon, const char* name) {
    return new Kind(icon, localized(name), ButtonStyle::Plain, this);
}

// Kept by hand: a new button has to be added here as well as in the constructor and in the
// layouts.
QList<Button*> PlayerControls::buttons() const {
    return {closeButton,    moreInfoButton,   playPauseButton,  backButton,          forwardButton,
            prevButton,     nextButton,       playlistButton,   rotationLockButton,  repeatModeButton,
            ratioButton,    videoTrackButton, audioTrackButton, subtitleTrackButton, deleteButton,
            hardwareButton, tvoutButton,      shareButton};
}

// Decided by geometry rather than by a list: the button's centre must lie in a side panel. Hidden
// panels are skipped because they keep the rectangle of an earlier layout.
bool PlayerControls::isAtSide(const QWidget* button) const {
    for (const Panel side : {Panel::left, Panel::right}) {
        const View* panel = panels_[int(side)];
        if (!panel->isHidden() && panel->geometry().contains(button->geometry().center())) return true;
    }
    return false;
}

// Until the first call the value is unset and hidesExtraControls() follows isSmall(), so it can
// change with the window size. From then on the given choice holds at every size.
void PlayerControls::setHidesExtraControls(bool hides) {
    hidesExtraControls_ = hides;
    setNeedsLayout();
}

bool PlayerControls::isSmall() const {
    return width() < smallWidth || height() < smallHeight;
}

void PlayerControls::setSimple(bool simple) {
    // exchange() hands back the old value, so setting the same value again costs no layout.
    if (std::exchange(simple_, simple) != simple) setNeedsLayout();
}

void PlayerControls::setPaused(bool paused) {
    // Icon and name tell what a tap will do, not the current state.
    playPauseButton->setIcon(paused ? "play" : "pause");
    playPauseButton->setAccessibleName(localized(paused ? "Play" : "Pause"));
}

void PlayerControls::setTurns(bool turns) {
    turns_ = turns;
    setNeedsLayout();
}

void PlayerControls::setOffersHardware(bool offers) {
    if (std::exchange(offersHardware_, offers) != offers) setNeedsLayout();
}

// Works on its own copy of the list, and removeOne() ignores a missing button, so the layouts can
// pass whatever they would like to show. The order of the rest is kept, and rows and columns close
// up over the gaps.
QList<QWidget*> PlayerControls::useful(QList<QWidget*> views) const {
    if (!turns_) views.removeOne(rotationLockButton);
    if (!offersHardware_) views.removeOne(hardwareButton);
    if (simple_) views.removeOne(shareButton);
    return views;
}

void PlayerControls::showScrubbingSpeed() {
    scrubbing_ = true;
    // Each scrub begins at full rate, so a text left from the previous one doesn't show.
    setScrubbingSpeed(1);
    setNeedsLayout();
}

void PlayerControls::setScrubbingSpeed(double rate) {
    // The limits lie slightly above the round rates so that an exact rate falls into its own step:
    // 0.5 isn't above 0.51 but is above 0.251, which gives half speed. A rate of 0.05 ends up in
    // the last one.
    const char* text = rate > 0.51    ? "Hi-Speed Scrubbing"
                       : rate > 0.251 ? "Half Speed Scrubbing"
                       : rate > 0.11  ? "Quarter Speed Scrubbing"
                       : rate > 0.051 ? "Fine Speed Scrubbing"
                                      : "Super Fine Speed Scrubbing";
    speedScrubbingLabel_->setText(localized(text));
}

void PlayerControls::hideScrubbingSpeed() {
    if (!scrubbing_) return;
    scrubbing_ = false;
    setNeedsLayout();
}

// Sets the geometry and marks the panel as used in one step; without the entry in placed_ it would
// be hidden at the end of the layout.
void PlayerControls::place(Panel panel, const QRect& rect, int radius) {
    View* view = panels_[int(panel)];
    view->setCornerRadius(radius);
    view->setGeometry(rect);
    placed_.append(view);
}

// Both edges of a view are rounded from the same multiples of step, so neighbours meet without
// gaps or overlap and the last one ends with the area. Three views in 100 pixels get 33, 34 and
// 33. With an empty list the loop doesn't run and step is never used.
void PlayerControls::placeRow(const QRect& area, const QList<QWidget*>& views) {
    const double step = double(area.width()) / views.size();
    for (int i = 0; i < views.size(); ++i) {
        const int left = area.left() + qRound(i * step);
        views[i]->setGeometry(left, area.top(), area.left() + qRound((i + 1) * step) - left, area.height());
    }
    placed_ += views;
}

// Views have the fixed height of a cell, and the height of the area isn't looked at. The caller
// has to make it large enough.
void PlayerControls::placeColumn(const QRect& area, const QList<QWidget*>& views) {
    for (int i = 0; i < views.size(); ++i)
        views[i]->setGeometry(area.left(), area.top() + i * cell, area.width(), cell);
    placed_ += views;
}

// The bar at the top with a title under it, or its tip while a finger scrubs; answers where the room below it begins.
int PlayerControls::layoutTopBar(const QRect& bar, bool titleBelow) {
    // The scrubbing tip takes precedence over the title, so the panel grows by 40, by 18 or not at
    // all.
    const int grown = scrubbing_ ? tipHeight : titleBelow ? titleHeight : 0;
    place(Panel::top, bar.adjusted(0, 0, 0, grown), measure::radius);
    if (titleBelow && !scrubbing_) {
        movieTitleLabel->setGeometry(bar.left() + margin, bar.bottom() - 8, bar.width() - 2 * margin, titleHeight);
        placed_.append(movieTitleLabel);
    }
    // QRect::bottom() is the last row inside the rectangle, hence the 1 to reach the first row
    // below it.
    if (!scrubbing_) return bar.bottom() + 1 + grown;
    // Two lines share the tip height, 20 each. They start slightly inside the bar, and bar itself
    // is still the rectangle without the growth.
    speedScrubbingLabel_->setGeometry(bar.left(), bar.bottom() - 4, bar.width(), tipHeight / 2);
    speedScrubbingTipLabel_->setGeometry(bar.left(), bar.bottom() - 4 + tipHeight / 2, bar.width(), tipHeight / 2);
    placed_ += {speedScrubbingLabel_, speedScrubbingTipLabel_};
    return bar.bottom() + 1 + tipHeight;
}

void PlayerControls::layoutSimple() {
    const QRect bar(margin, margin, width() - 2 * margin, barHeight);
    // The title is one of the extra controls here: hidden with them, and replaced by the tip
    // during a scrub.
    const int below = layoutTopBar(bar, !hidesExtraControls());
    closeButton->setGeometry(bar.left() + 4, bar.top(), cell, barHeight);
    moreInfoButton->setGeometry(bar.right() + 1 - 4 - cell, bar.top(), cell, barHeight);
    seekView->setGeometry(bar.adjusted(cell, 0, -cell, 0));
    placed_ += {closeButton, moreInfoButton, seekView};

    const int bottomWidth = qMin(600, width() - 2 * margin), bottomHeight = 108;
    const QRect bottom((width() - bottomWidth) / 2, height() - 24 - bottomHeight, bottomWidth, bottomHeight);
    place(Panel::bottom, bottom);
    placeRow(QRect(bottom.left() + 8, bottom.top() + 8, bottom.width() - 16, 52),
             {prevButton, backButton, playPauseButton, forwardButton, nextButton});
    volumeIcon_->setGeometry(bottom.left() + 24, bottom.bottom() - 42, 20, 32);
    volumeView->setGeometry(bottom.left() + 48, bottom.bottom() - 48, bottom.width() - 72, measure::touch);
    placed_ += {volumeIcon_, volumeView};
    // Has to be set before the side panels, which are centred in it, and before the early return,
    // so that it is right without them too.
    freeArea_ = QRect(0, below, width(), bottom.top() - below);
    if (hidesExtraControls()) return;

    const auto placeSide = [this](Panel side, const QList<QWidget*>& views) {
        // The panel is as tall as its buttons need: four give 4 * 52 + 12 = 220, and 168 remain if
        // the rotation lock drops out. The 12 are the 6 pixels of air above and below the column.
        const int sideWidth = 64, sideHeight = int(views.size()) * cell + 12;
        const int left = side == Panel::left ? margin : width() - margin - sideWidth;
        const QRect rect(left, freeArea_.top() + (freeArea_.height() - sideHeight) / 2, sideWidth, sideHeight);
        place(side, rect);
        placeColumn(rect.adjusted(0, 6, 0, -6), views);
    };
    placeSide(Panel::left, useful({playlistButton, rotationLockButton, repeatModeButton, ratioButton}));
    placeSide(Panel::right,
              useful({videoTrackButton, audioTrackButton, subtitleTrackButton, tvoutButton, hardwareButton}));
}

// Looks at neither hidesExtraControls() nor scrubbing_, so the scrubbing labels stay hidden here
// and the free area doesn't change during a scrub.
void PlayerControls::layoutClassic() {
    const QRect topLeft(margin, margin, 2 * cell + 8, barHeight);
    place(Panel::topLeft, topLeft, measure::radius);
    placeRow(topLeft.adjusted(4, 0, -4, 0), {closeButton, deleteButton});
    const QRect topRight(width() - margin - 112, margin, 112, barHeight);
    place(Panel::topRight, topRight, measure::radius);
    itemNumberLabel->setGeometry(topRight);
    placed_.append(itemNumberLabel);

    // On a television everything stays together, where one looks for it.
    const int bottomWidth = qMin(width() - 2 * margin, 1200), bottomHeight = 128;
    const QRect bottom((width() - bottomWidth) / 2, height() - margin - bottomHeight, bottomWidth, bottomHeight);
    place(Panel::bottom, bottom);
    // The title gets the 20 pixels from 8 to 28 below the panel's top; the seek bar starts right
    // beneath.
    movieTitleLabel->setGeometry(bottom.adjusted(margin, 8, -margin, 28 - bottomHeight));
    seekView->setGeometry(bottom.left() + margin, bottom.top() + 28, bottom.width() - 2 * margin, measure::touch);
    const QList<QWidget*> functions =
        useful({hardwareButton, repeatModeButton, rotationLockButton, ratioButton, videoTrackButton, audioTrackButton,
                subtitleTrackButton, tvoutButton, shareButton});
    // Each function gets 56 pixels as long as 160 remain for the volume; after that they move
    // closer together. All nine take 504.
    const int rowTop = bottom.top() + 72, functionsWidth = qMin(int(functions.size()) * 56, bottom.width() - 160);
    volumeIcon_->setGeometry(bottom.left() + margin, rowTop + 8, 20, 32);
    // The volume slider gets what the functions leave, up to 220. In a panel 700 wide with nine
    // functions that is 700 - 504 - 72 = 124; it can't fall below 88, since the functions leave at
    // least 160.
    volumeView->setGeometry(bottom.left() + margin + 24, rowTop + 2, qMin(220, bottom.width() - functionsWidth - 72),
                            measure::touch);
    placed_ += {movieTitleLabel, seekView, volumeIcon_, volumeView};
    placeRow(QRect(bottom.right() + 1 - 4 - functionsWidth, rowTop, functionsWidth, 48), functions);

    // The two groups float 12 pixels above the bottom panel, flush with its ends. The free area
    // ends at their top, not at the panel's.
    const int groupWidth = 3 * 64, groupTop = bottom.top() - 12 - 64;
    const QRect left(bottom.left(), groupTop, groupWidth, 64);
    const QRect right(bottom.right() + 1 - groupWidth, groupTop, groupWidth, 64);
    place(Panel::bottomLeft, left);
    placeRow(left, {backButton, playPauseButton, forwardButton});
    place(Panel::bottomRight, right);
    placeRow(right, {prevButton, playlistButton, nextButton});
    freeArea_ = QRect(0, topLeft.bottom() + 1, width(), groupTop - topLeft.bottom() - 1);
}

void PlayerControls::layoutSmall() {
    // No title below is asked for, because it stands in the bar between the two buttons.
    const int below = layoutTopBar(QRect(0, 0, width(), barHeight));
    // layoutTopBar() rounds the corners, but this bar touches the window's edges. So this has to
    // come after it.
    panels_[int(Panel::top)]->setCornerRadius(0);
    closeButton->setGeometry(0, 0, cell, barHeight);
    moreInfoButton->setGeometry(width() - cell, 0, cell, barHeight);
    movieTitleLabel->setGeometry(cell, 0, width() - 2 * cell, barHeight);
    placed_ += {closeButton, moreInfoButton, movieTitleLabel};

    const QList<QWidget*> transport{prevButton, backButton, playPauseButton, forwardButton, nextButton};
    const int rowHeight = 52;
    // Thirteen touch widths are the measure for a single row: five for the transport buttons and
    // four for each side.
    const bool oneRow = width() >= 13 * measure::touch;
    // One or two rows for the main buttons and one more for the extra ones, so between one and
    // three. The panel's height follows from this.
    const int rows = (oneRow ? 1 : 2) + (hidesExtraControls() ? 0 : 1);
    const int bottomHeight = measure::touch + rows * rowHeight + 8;
    const QRect bottom(0, height() - bottomHeight, width(), bottomHeight);
    place(Panel::bottom, bottom, 0);
    seekView->setGeometry(8, bottom.top(), width() - 16, measure::touch);
    placed_.append(seekView);

    // Rows count from 0 just below the seek bar.
    const auto row = [&](int index) {
        return QRect(4, bottom.top() + measure::touch + index * rowHeight, width() - 8, rowHeight);
    };
    QList<QWidget*> more = useful({rotationLockButton, hardwareButton, tvoutButton, shareButton, deleteButton});
    if (oneRow) {
        // What plays stays in the middle, whatever stands beside it.
        const QList<QWidget*> left{ratioButton, audioTrackButton, subtitleTrackButton};
        const QList<QWidget*> right{videoTrackButton, repeatModeButton, playlistButton};
        const QRect whole = row(0);
        // For a row of 650 each side gets 200 and the middle 250, so the transport buttons are 50
        // wide. Equal sides keep the middle centred, however many buttons stand in them.
        const int side = whole.width() * 4 / 13;
        placeRow(whole.adjusted(0, 0, side - whole.width(), 0), left);
        placeRow(whole.adjusted(side, 0, -side, 0), transport);
        placeRow(whole.adjusted(whole.width() - side, 0, 0, 0), right);
    } else {
        placeRow(row(0), transport);
        placeRow(row(1), {ratioButton, audioTrackButton, subtitleTrackButton, videoTrackButton, repeatModeButton});
        // Two rows have no place for this button, so it leads the extra ones and is hidden along
        // with them. In a single row it always shows.
        more.prepend(playlistButton);
    }
    // The extra row is the last one, whether one or two rows come before it.
    if (!hidesExtraControls()) placeRow(row(rows - 1), more);
    freeArea_ = QRect(0, below, width(), bottom.top() - below);
}

// The size is tested first, so a small window overrides the user's choice of layout. That choice
// still counts in useful(), which drops the share button when simple_ is set.
void PlayerControls::layoutChildren() {
    placed_.clear();
    // Remembered here because the layouts overwrite it; the signal is sent only for a real change,
    // and only once visibility is settled.
    const QRect before = freeArea_;
    if (isSmall())
        layoutSmall();
    else if (simple_)
        layoutSimple();
    else
        layoutClassic();
    // This decides the visibility of every child widget anew. Showing or hiding one from elsewhere
    // lasts only until the next layout, and a widget added from outside gets hidden unless a
    // layout places it.
    for (QObject* child : children())
        if (auto* view = qobject_cast<QWidget*>(child)) view->setVisible(placed_.contains(view));
    if (freeArea_ != before) emit freeAreaChanged();
}
