/*
 * Turns a plain text file into a scrolling column of labels. viewDidLoad() fetches the text by
 * topic, cuts it into paragraphs and styles each as heading or prose; viewDidLayout() fits the
 * scroll view to the screen, so it needs the one made there.
 */
#include "app/settings/help_text_view_controller.h"

#include <QVBoxLayout>

#include "app/settings/contact.h"
#include "app/settings/help_text.h"
#include "app/shell/settings_screen.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/touch/scroll_view.h"

HelpTextViewController::HelpTextViewController(const QString& title, const QString& topic) : topic_(topic) {
    setTitle(title);
}

void HelpTextViewController::viewDidLoad() {
    setRightItems({closeButton(this)});
    scrollView_ = new ScrollView(view());
    auto* page = new View;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(measure::margin, 8, measure::margin, 32);
    column->setSpacing(0);
    // Appends one label with the given space above it. The column's own spacing is 0, so this is
    // the whole gap: 24 before a heading, 8 before prose.
    const auto add = [column](const QString& text, const QFont& font, const ThemeColor& color, int space) {
        auto* label = new Label(text);
        label->setFont(font);
        label->setLines(0);
        label->setColor(color);
        column->addSpacing(space);
        column->addWidget(label);
    };
    const QFont prose = themeFont(15);
    for (const QString& paragraph : helpText(topic_ + ".txt").split("\n\n", Qt::SkipEmptyParts)) {
        const QString text = paragraph.trimmed();
        if (text.startsWith("# ")) {
            // Drops the two characters of the mark: "# Playing" becomes the heading "Playing".
            add(text.mid(2), themeFont(TextStyle::Title), ColorRole::Text, 24);
        } else {
            add(text, prose, ColorRole::Secondary, 8);
        }
    }
    if (const QString& forum = Contact::current().supportForumURL; topic_ == "faq" && !forum.isEmpty()) {
        add(localized("For more questions, welcome to our support forum:"), prose, ColorRole::Secondary, 32);
        add(forum, prose, ColorRole::Accent, 4);
    }
    // Takes up spare height, so a short text stays at the top instead of spreading out.
    column->addStretch();
    scrollView_->setContent(page);
}

void HelpTextViewController::viewDidLayout() {
    scrollView_->setGeometry(view()->rect());
}
