#pragma once

#include "app/playback/player_tracks.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

enum class TracksPanelPart { video = 100, audio = 101, subtitles = 102 };
enum class NudgePanel { subtitleDelay, audioDelay, speed, count };
inline constexpr int nudgePanels = int(NudgePanel::count);

// What the options panel shows beside the tracks. The playback screen keeps it up to date.
struct InfoState {
    int balance = 0;  // -1 left, 0 both, 1 right
    bool canBalance = true;
    bool areSubtitlesLocked = false;
    QString encoding;         // of the external subtitle file, as the user reads it
    bool onlyTracks = false;  // for a screen that has nothing of what goes with them
};

// The panel with which the user chooses among the tracks of a film, and all that goes with them. It lives in a popover
// over the film; what is chosen it leaves to the playback screen.
class TracksViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    TracksViewController(const PlayerTracks& tracks, const InfoState& state, TracksPanelPart category);

    void setState(const InfoState& state);
    void tracksChanged();
    void setPanelShown(NudgePanel panel, bool shown);
    TableView* table() const { return table_; }

  signals:
    void balanceChosen(int balance);
    void trackChosen(TrackKind kind, int id);  // -1 for no subtitles
    void encodingTapped();
    void subtitlesLocked(bool locked);
    void panelSwitched(NudgePanel panel, bool shown);

  protected:
    View* loadView() override;
    void viewDidLayout() override;

  private:
    enum class Section { video, speed, audio, channel, audioDelay, subtitles, encoding, others };

    QList<Section> sections() const;
    const QStringList& tracksOf(Section section) const;
    int selectedIn(Section section) const;
    void trackTapped(Section section, int row);

    int sectionCount() override { return int(sections().size()); }
    int rowCount(int section) override;
    int rowHeight(RowIndex row) override { return 52; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString headerText(int section) override;
    QString footerText(int section) override;
    bool canTap(RowIndex row) override;
    void rowTapped(RowIndex row) override;
    void rowSwitched(RowIndex row, bool on) override;

    const PlayerTracks& tracks_;
    InfoState state_;
    const TracksPanelPart category_;
    bool shownPanels_[nudgePanels] = {};
    TableView* table_ = nullptr;
};
