/*
 * Shows a text to edit, a picture and a hint, then hands the post over to a service's web page.
 * send() writes the picture to a file in the background and saved() takes up the result: it copies
 * the picture, opens the address made by page() and dismisses the sheet. The text field exists
 * only once the view is loaded, and page() reads the edited text from there.
 */
#include "platform/ui/layers/sharing_sheet.h"

#include <QBuffer>
#include <QClipboard>
#include <QDateTime>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QLineEdit>

#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"

namespace {

struct Service {
    const char* name;
    const char* page;  // with the text and the link
};
// SocialService is the index into this table, so both must keep the same order.
constexpr Service services[] = {
    {"Twitter", "https://twitter.com/intent/tweet?text=%1&url=%2"},
    {"Facebook", "https://www.facebook.com/sharer/sharer.php?quote=%1&u=%2"},
    {"SinaWeibo", "https://service.weibo.com/share/share.php?title=%1&url=%2"},
};

// The file is written only if the encoding succeeded. The milliseconds keep two pictures of the
// same second apart, and the time has dots because Windows allows no colons in file names.
bool saveAmongPictures(const QImage& image) {
    QBuffer png;
    const QString name = QDateTime::currentDateTime().toString("yyyy-MM-dd HH.mm.ss.zzz");
    return image.save(&png, "PNG") && replaceFile(Paths::pictures() + "/Vesmira " + name + ".png", png.data());
}

}  // namespace

SharingSheet::SharingSheet(SocialService service, const QString& text, const QImage& image, const QString& link)
    : service_(service),
      text_(text),
      link_(link),
      image_(image),
      sendButton_(new Button(localized("Send"), ButtonStyle::Bar)) {
    setTitle(nameOf(service));
    setPreferredSize({480, 400});
    auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
    connect(cancel, &Button::tapped, this, [this] {
        emit cancelled();
        dismiss();
    });
    connect(sendButton_, &Button::tapped, this, &SharingSheet::send);
    setLeftItems({cancel});
    setRightItems({sendButton_});
}

QString SharingSheet::nameOf(SocialService service) {
    return services[int(service)].name;
}

void SharingSheet::viewDidLoad() {
    field_ = new TextField(view());
    field_->setText(text_);
    field_->input()->setCursorPosition(0);  // a narrow field shows the beginning
    picture_ = new ImageView(view());
    picture_->setImage(image_);
    hint_ =
        new Label(localized("The picture is saved among your pictures and copied. Paste it into the page that opens."),
                  TextStyle::Detail, view());
    hint_->setColor(ColorRole::Secondary);
    hint_->setLines(0);
}

void SharingSheet::viewDidLayout() {
    constexpr int gap = 12;
    const QRect area = view()->rect().adjusted(measure::margin, gap, -measure::margin, -gap);
    // The hint gets the height its text needs at this width, and the picture takes what is left.
    // In a view 400 high the area is 376; a hint of 40 starts 336 down in it, and the picture ends
    // at 324.
    const int hintHeight = hint_->heightForWidth(area.width());
    field_->setGeometry(area.left(), area.top(), area.width(), measure::touch);
    picture_->setGeometry(area.adjusted(0, measure::touch + gap, 0, -hintHeight - gap));
    hint_->setGeometry(area.adjusted(0, area.height() - hintHeight, 0, 0));
}

void SharingSheet::send() {
    // Off until saved() runs, so that a second tap doesn't save the picture twice.
    sendButton_->setEnabled(false);
    // The picture is captured by value, so that the background part doesn't touch the sheet.
    runInBackground(
        this, [image = image_] { return saveAmongPictures(image); }, [this](bool done) { saved(done); });
}

void SharingSheet::saved(bool done) {
    sendButton_->setEnabled(true);
    const auto tell = [](const QString& what) { (new Alert(localized("Error"), what, {localized("OK")}))->show(); };
    // The sheet stays open with its text, and the button is on again for another try.
    if (!done) return tell(localized("The picture couldn't be saved in %1.").arg(Paths::pictures()));
    QGuiApplication::clipboard()->setImage(image_);
    // Without a browser the sheet still closes, since the picture is already in its file and on
    // the clipboard.
    if (!QDesktopServices::openUrl(page()))
        tell(localized("The picture is saved, but no web browser could be opened."));
    dismiss();
}

QUrl SharingSheet::page() const {
    // This service's dialog is about a link, and refuses to open without one.
    if (service_ == SocialService::facebook && link_.isEmpty()) return QUrl("https://www.facebook.com/");
    const auto escaped = [](const QString& text) { return QString::fromLatin1(QUrl::toPercentEncoding(text)); };
    // Both places are filled by one call of arg(), so that escapes in the text, such as %20,
    // aren't taken for places. "50% & more" becomes "50%25%20%26%20more", and its & can't end the
    // parameter.
    return QUrl(QString(services[int(service_)].page).arg(escaped(field_->text()), escaped(link_)));
}
