// Sharing the picture that the playback screen shows.
#include <QHBoxLayout>

#include "app/data/settings_store.h"
#include "app/playback/picture/player_view.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/sharing_sheet.h"

namespace {

constexpr char shareText[] = "Vesmira-the best video and music media player!";
constexpr std::pair<SocialService, const char*> gridItems[] = {{SocialService::twitter, "icon-twitter"},
                                                               {SocialService::facebook, "icon-facebook"},
                                                               {SocialService::sinaWeibo, "icon-weibo"}};

// The pixels of many films aren't square.
QImage inShape(const QImage& picture, QSizeF shape) {
    // A shape without width or height would make the division below meaningless, so the picture
    // stays as it is.
    if (shape.isEmpty()) return picture;
    // The height is kept and the width follows the shape: a 720 by 576 picture shown at 400 by 225
    // becomes 1024 wide.
    const int width = qRound(picture.height() * shape.width() / shape.height());
    // Spares a needless resampling when the width is off by one percent at most, 19 pixels for a
    // picture 1920 wide.
    if (std::abs(width - picture.width()) <= picture.width() / 100) return picture;
    return picture.scaled(width, picture.height(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

}  // namespace

void PlaybackViewController::sharePhoto() {
    if (session_.isAudioOnly()) return;
    // Must be read before the pause below, which would otherwise hide whether playback has to go
    // on afterwards.
    const bool played = !session_.isPaused();
    session_.setPaused(true);
    const QImage picture = playerView_->currentPicture();
    if (!picture.isNull()) showSharingChoices(inShape(picture, playerView_->pictureRect().size()), played);
}

void PlaybackViewController::showSharingChoices(const QImage& sharedImage, bool played) {
    // Held by value, since it runs long after this method has returned. A film that was already
    // paused stays paused.
    const auto goBack = [this, played] {
        if (played) session_.setPaused(false);
    };
    auto* grid = new View;
    auto* row = new QHBoxLayout(grid);
    row->setContentsMargins({});
    for (const auto& [service, icon] : gridItems) {
        auto* item = new Button(SharingSheet::nameOf(service), ButtonStyle::Plain, grid);
        item->setIcon(icon);
        item->setIconSize(36);
        item->setStacked(true);
        item->setMinimumHeight(76);
        row->addWidget(item, 1);
        // The binding is copied under its own name because C++17 lambdas can't capture a
        // structured binding directly. The image copies share their pixels.
        connect(item, &Button::tapped, this, [this, service = service, sharedImage, goBack] {
            if (question_) question_->dismiss();
            auto* sheet = new SharingSheet(service, shareText, sharedImage, SettingsStore::text("SharedLinkAddress"));
            connect(sheet, &SharingSheet::cancelled, this, goBack);
            showPopover(sheet, controls_->shareButton);
        });
    }
    question_ = new Alert(localized("Share"), {}, {localized("Cancel")});
    question_->setContent(grid);
    // Cancelling here or in the sheet leads to the same goBack.
    connect(question_, &Alert::answered, this, goBack);
    question_->show(view());
}
