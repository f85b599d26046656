#pragma once

#include <memory>

#include "app/library/photos/photo_pager.h"
#include "app/player/film_mouse.h"
#include "app/shell/folder_door.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"

class KeepAwake;
class QWindow;

// The photo viewer: pictures of the library or a server one at a time, with a slide show and a button that saves to the
// album.
class PhotoViewController : public ViewController {
    Q_OBJECT
  public:
    // Above everything, starting with the picture at `curIndex` among these paths. See FolderDoor for locked ones.
    static void present(const QStringList& paths, int curIndex, const FolderPass& pass = {});

    ~PhotoViewController() override;

    void setSlideTime(int seconds) { slideTime_ = std::clamp(seconds, 1, 3600); }  // from the next slide show on
    PhotoPager* pager() const { return pager_; }

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;
    void viewDidAppear() override;
    void viewWillDisappear() override;
    bool keyPressed(QKeyEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    PhotoViewController(const QStringList& paths, int curIndex, const FolderPass& pass);

    void makeToolbar();
    void updateChrome();
    void showBars(bool shown);
    void step(int by);
    void setSlideShow(bool running);
    void turnLater(int awaited = 0);
    bool isSlideShowOn() const { return slideShow_.isPending("next"); }
    void keepAwake();
    void savePicture();
    void showMouse();  // for a moment

    const int curIndex_;
    const FolderPass pass_;
    PhotoList photoSource_;
    int slideTime_ = 2;
    DelayedCalls slideShow_;
    std::unique_ptr<KeepAwake> awake_;  // while the slide show is watched
    bool barsShown_ = true;
    FilmMouse mouse_{*this};
    DelayedCalls mouseRests_;
    QPointer<QWindow> window_;  // that we hear the mouse of

    QPointer<PhotoPager> pager_;
    View* toolbar_ = nullptr;
    Button* previousButton_ = nullptr;
    Button* playButton_ = nullptr;
    Button* nextButton_ = nullptr;
    Button* saveButton_ = nullptr;
};
