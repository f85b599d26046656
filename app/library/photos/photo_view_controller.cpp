#include "app/library/photos/photo_view_controller.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QWindow>
#include <algorithm>

#include "app/data/settings_store.h"
#include "app/playback/remote_file.h"
#include "app/shell/password_question.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/background.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/held_key.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

PhotoList::Photos photosOf(const QStringList& paths) {
    PhotoList::Photos photos;
    for (const QString& path : paths) {
        const QString address = PhotoCache::addressOf(path);
        photos.append(PhotoItem{address, address});
    }
    return photos;
}

}  // namespace

void PhotoViewController::present(const QStringList& paths, int curIndex, const FolderPass& pass) {
    const QString& first = paths[curIndex];
    const auto show = [paths, curIndex](const FolderPass& pass) {
        auto* viewer = new PhotoViewController(paths, curIndex, pass);
        viewer->setSlideTime(SettingsStore::number("PhotoSlideTime"));
        auto* navigation = new NavigationController(viewer);
        navigation->bar()->setTranslucent(true);
        AppWindow::main()->root()->present(navigation);
    };
    openWithPassword(first, remoteFileName(first), [=] { FolderDoor::openAll({first}, pass, show); });
}

PhotoViewController::PhotoViewController(const QStringList& paths, int curIndex, const FolderPass& pass)
    : curIndex_(curIndex), pass_(pass), photoSource_(PhotoList::normal, localized("Photos"), photosOf(paths)) {}

PhotoViewController::~PhotoViewController() {
    delete pager_;  // before its source
}

void PhotoViewController::viewDidLoad() {
    auto* close = new Button(localized("Close"), ButtonStyle::Bar);
    connect(close, &Button::tapped, this, [this] { dismiss(); });
    setLeftItems({close});

    pager_ = new PhotoPager(photoSource_, pass_, view());
    makeToolbar();
    connect(pager_, &PhotoPager::moved, this, [this] {
        updateChrome();
        if (isSlideShowOn()) turnLater();  // somebody has swiped on
    });
    connect(pager_, &PhotoPager::steppedBy, this, &PhotoViewController::step);
    connect(pager_, &PhotoPager::tapped, this, [this] { showBars(!barsShown_); });
    connect(pager_, &PhotoPager::dragBegan, this, [this] { showBars(false); });
    pager_->moveTo(curIndex_);
    SharedState* app = SharedState::shared();
    connect(app, &SharedState::enteredBackground, this, &PhotoViewController::keepAwake);
    connect(app, &SharedState::enteredForeground, this, &PhotoViewController::keepAwake);
}

void PhotoViewController::makeToolbar() {
    toolbar_ = new FilmPanel(view());
    const auto add = [this](const char* icon, const QString& name, auto action) {
        auto* button = new Button(icon, name, ButtonStyle::Plain, toolbar_);
        connect(button, &Button::tapped, this, action);
        return button;
    };
    previousButton_ = add("previous", localized("Previous photo"), [this] { step(-1); });
    playButton_ = add("play", localized("Slide show"), [this] { setSlideShow(!isSlideShowOn()); });
    nextButton_ = add("next", localized("Next photo"), [this] { step(1); });
    saveButton_ = add("camera", localized("Save"), [this] { savePicture(); });
}

void PhotoViewController::viewDidLayout() {
    const QRect all = view()->rect();
    pager_->setGeometry(all);
    const QList<Button*> buttons{previousButton_, playButton_, nextButton_, saveButton_};
    const QSize slot(std::min(72, all.width() / int(buttons.size())), measure::bar);
    toolbar_->resize(int(buttons.size()) * slot.width(), slot.height());
    toolbar_->move((all.width() - toolbar_->width()) / 2, all.height() - slot.height() - measure::margin);
    for (int i = 0; i < buttons.size(); i++) buttons[i]->setGeometry({QPoint(i * slot.width(), 0), slot});
}

void PhotoViewController::viewDidAppear() {
    window_ = view()->window()->windowHandle();
    if (window_) window_->installEventFilter(this);
    showMouse();
}

void PhotoViewController::viewWillDisappear() {
    setSlideShow(false);
    if (window_) window_->removeEventFilter(this);
    mouseRests_.cancelAll();
    mouse_.show(true);
}

bool PhotoViewController::eventFilter(QObject* object, QEvent* event) {
    if (mouse_.moves(event)) showMouse();
    return ViewController::eventFilter(object, event);
}

void PhotoViewController::showMouse() {
    constexpr int rest = 3000;  // milliseconds
    mouse_.show(true);
    mouseRests_.after(rest, "hide", [this] { mouse_.show(false); });
}

bool PhotoViewController::keyPressed(QKeyEvent* event) {
    switch (event->key()) {
        case Qt::Key_Left:
            previousButton_->click();
            return true;
        case Qt::Key_Right:
            nextButton_->click();
            return true;
        case Qt::Key_Space:
            if (!isHeld(event)) playButton_->click();
            return true;
        case Qt::Key_Escape:
        case Qt::Key_Back:
            dismiss();
            return true;
        default:
            return false;
    }
}

void PhotoViewController::updateChrome() {
    const int index = pager_->centerIndex(), count = photoSource_.photoCount();
    setTitle(count > 1 ? localized("%1 of %2").arg(index + 1).arg(count) : photoSource_.title());
    previousButton_->setEnabled(index > 0);
    playButton_->setEnabled(count > 1);
    nextButton_->setEnabled(index < count - 1);
}

void PhotoViewController::showBars(bool shown) {
    if (std::exchange(barsShown_, shown) == shown) return;
    setHidesNavigationBar(!shown);
    shown ? animation::fadeIn(toolbar_) : animation::fadeOut(toolbar_);
}

void PhotoViewController::step(int by) {
    setSlideShow(false);
    pager_->moveTo(pager_->centerIndex() + by);
}

void PhotoViewController::setSlideShow(bool running) {
    playButton_->setIcon(running ? "pause" : "play");
    playButton_->setAccessibleName(running ? localized("Pause") : localized("Slide show"));
    slideShow_.cancelAll();
    if (running) turnLater();
    keepAwake();
}

// Each photo is seen for that long, however late it comes. One that doesn't come at all holds up the others for half a
// minute.
void PhotoViewController::turnLater(int awaited) {
    constexpr int glance = 200, longest = 30'000;
    const bool isOnItsWay = !pager_->centerImage() && awaited < longest;
    slideShow_.after(isOnItsWay ? glance : slideTime_ * 1000, "next", [=, this] {
        if (isOnItsWay) return turnLater(awaited + glance);
        const int count = std::max(photoSource_.photoCount(), 1);
        if (!pager_->isDragging() && pager_->zoom() == 1) pager_->moveTo((pager_->centerIndex() + 1) % count);
        turnLater();
    });
}

void PhotoViewController::keepAwake() {
    if (!isSlideShowOn() || SharedState::shared()->inBackground)
        awake_.reset();
    else if (!awake_)
        awake_ = std::make_unique<KeepAwake>(localized("Slide show"));
}

void PhotoViewController::savePicture() {
    const std::optional<PictureFile> file = pager_->centerFile();
    if (!file) return showNotice(localized("Loading..."), "picture");
    // The answer is due even if the viewer has been closed meanwhile.
    runInBackground(
        qApp, [file = *file] { return saveToPhotoAlbum(file); },
        [](bool saved) {
            if (saved) return showNotice(localized("Saved to Photo"));
            (new Alert({}, localized("This picture couldn't be saved. Is there room in your folder for pictures?"),
                       {localized("OK")}))
                ->show();
        });
}
