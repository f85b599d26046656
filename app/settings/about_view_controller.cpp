#include "app/settings/about_view_controller.h"

#include <QCoreApplication>
#include <QVBoxLayout>

#include "app/settings/contact.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls.h"
#include "platform/ui/label.h"

AboutViewController::AboutViewController() : SettingsScreen(localized("About Vesmira")) {
    addSection();
    if (!Contact::current().supportForumURL.isEmpty()) addAction("Forum", [this] { openForum(this); });
    if (!Contact::current().feedbackMailAddress.isEmpty()) addAction("Feedback", sendFeedback);
}

void AboutViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    constexpr int logoSize = 112;
    auto* header = new View;
    auto* column = new QVBoxLayout(header);
    column->setContentsMargins(measure::margin, 40, measure::margin, 24);
    column->setSpacing(8);

    auto* logo = new ImageView;
    logo->setImage(QIcon(":/images/vesmira.svg").pixmap(logoSize * 2).toImage());
    logo->setFixedSize(logoSize, logoSize);
    column->addWidget(logo, 0, Qt::AlignHCenter);
    auto* name = new Label("Vesmira HD (" + QCoreApplication::applicationVersion() + ')', TextStyle::Title);
    name->setAlignment(Qt::AlignCenter);
    column->addWidget(name);
    table()->setHeaderView(header);
}
