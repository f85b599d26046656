#include "platform/ui/controls/page_view.h"

#include <QAbstractTextDocumentLayout>
#include <QDesktopServices>
#include <QPaintEvent>
#include <QPainter>
#include <QTextBlock>
#include <QTextDocument>
#include <cmath>

class PageView::Sheet : public View {
  public:
    explicit Sheet(PageView* page) : page_(page) {
        document_.setDefaultFont(themeFont(16));
        document_.setDocumentMargin(measure::margin);
    }

    void setHtml(const QString& html) {
        const QString accent = ThemeColor(ColorRole::Accent).in(this).name();
        document_.setDefaultStyleSheet("a { text-decoration: none; color: " + accent + " }");
        document_.setHtml(html);
        setAccessibleName(document_.toPlainText());
        update();
    }

    std::optional<double> topOf(const QString& anchor) const {
        for (QTextBlock block = document_.begin(); block.isValid(); block = block.next()) {
            for (const QTextLayout::FormatRange& range : block.textFormats()) {
                if (range.format.anchorNames().contains(anchor))
                    return document_.documentLayout()->blockBoundingRect(block).top();
            }
        }
        return {};
    }

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override {
        if (document_.textWidth() != width) document_.setTextWidth(width);
        return int(std::ceil(document_.size().height()));
    }

  protected:
    void touchesEnded(const TouchEvent& event) override {
        const Touch& touch = event.touches.first();
        const QString link = document_.documentLayout()->anchorAt(touch.in(this));
        if (touch.tapCount > 0 && !link.isEmpty()) page_->follow(QUrl(link));
    }

    void paintEvent(QPaintEvent* event) override {
        QAbstractTextDocumentLayout::PaintContext context;
        context.palette.setColor(QPalette::Text, ThemeColor(ColorRole::Text).in(this));
        context.clip = event->rect();
        QPainter painter(this);
        document_.documentLayout()->draw(&painter, context);
    }

  private:
    PageView* page_;
    mutable QTextDocument document_;  // it is laid out when its height is asked for
};

PageView::PageView(QWidget* parent) : ScrollView(parent), sheet_(new Sheet(this)) {
    setContent(sheet_);
}

void PageView::setHtml(const QString& html) {
    sheet_->setHtml(html);
    setOffset({0, 0});
    setNeedsLayout();
}

void PageView::follow(const QUrl& link) {
    if (!link.isRelative()) {
        QDesktopServices::openUrl(link);
    } else if (const std::optional<double> top = sheet_->topOf(link.fragment())) {
        setOffset({0, *top - measure::margin}, true);
    }
}
