/*
 * Builds two screens that show the logo, the version and ways to reach the makers. The
 * constructors add the rows, and viewDidLoad() later puts a header above the table and, where
 * there is something to credit, a footer below it. Both are Column views made here. What appears
 * depends on Contact::current() at the time of the call, so the contact details have to be filled
 * in before a screen is built.
 */
#include "app/settings/about_view_controller.h"

#include <QCoreApplication>
#include <QVBoxLayout>

#include "app/settings/contact.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/controls/label.h"

namespace {

// Texts and pictures one below another, in the middle.
class Column : public View {
  public:
    explicit Column(int above) : column_(new QVBoxLayout(this)) {
        column_->setContentsMargins(measure::margin, above, measure::margin, 24);
        column_->setSpacing(8);
    }

    void addText(const QString& text, TextStyle style) {
        auto* label = new Label(text, style);
        label->setAlignment(Qt::AlignCenter);
        label->setLines(0);
        column_->addWidget(label);
    }

    void addPicture(const QString& path, QSize size) {
        auto* picture = new ImageView;
        // Rendered at twice the shown size: the 112 by 112 logo is asked for at 224 by 224 and so
        // has detail to spare on dense displays.
        picture->setImage(QIcon(path).pixmap(size * 2).toImage());
        picture->setFixedSize(size);
        column_->addWidget(picture, 0, Qt::AlignHCenter);
    }

  private:
    QVBoxLayout* column_;
};

constexpr QSize logoSize(112, 112), designerLogoSize(83, 19);

View* logoAndVersion() {
    auto* header = new Column(40);
    header->addPicture(":/images/vesmira.svg", logoSize);
    header->addText("Vesmira HD (" + QCoreApplication::applicationVersion() + ')', TextStyle::Title);
    return header;
}

}  // namespace

AboutViewController::AboutViewController() : SettingsScreen(localized("About Vesmira")) {
    addSection();
    // Decided once, at construction: an address filled in later adds no row.
    if (!Contact::current().supportForumURL.isEmpty()) addAction("Forum", [this] { openForum(this); });
    if (!Contact::current().feedbackMailAddress.isEmpty()) addAction("Feedback", sendFeedback);
}

void AboutViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    table()->setHeaderView(logoAndVersion());
    const Contact& makers = Contact::current();
    // Without this return an empty Column would still take up its margins, 24 above and 24 below,
    // as a footer.
    if (makers.creditLine.isEmpty() && makers.designerLogo.isEmpty()) return;
    auto* credits = new Column(24);
    if (!makers.creditLine.isEmpty()) credits->addText(makers.creditLine, TextStyle::Row);
    if (!makers.designerLogo.isEmpty()) {
        credits->addText(localized("Designed by"), TextStyle::Detail);
        credits->addPicture(makers.designerLogo, designerLogoSize);
    }
    table()->setFooterView(credits);
}

AboutVesmiraViewController::AboutVesmiraViewController() : SettingsScreen(localized("About Vesmira")) {
    addSection();
    if (!Contact::current().feedbackMailAddress.isEmpty()) addAction("Feedback", sendFeedback);
    if (!Contact::current().supportForumURL.isEmpty()) addAction("Help", [this] { openForum(this); });
}

void AboutVesmiraViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    // Runs after the base class, so that items it may have set there do not remain.
    setRightItems({});
    table()->setHeaderView(logoAndVersion());
    if (Contact::current().designerLogo.isEmpty()) return;
    auto* credits = new Column(24);
    credits->addPicture(Contact::current().designerLogo, designerLogoSize);
    table()->setFooterView(credits);
}
