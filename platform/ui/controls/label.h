#pragma once

#include "platform/ui/view.h"

// Text on one or more lines. Touches pass through it.
class Label : public View {
    Q_OBJECT
  public:
    explicit Label(QWidget* parent = nullptr);
    explicit Label(const QString& text, TextStyle style = TextStyle::Row, QWidget* parent = nullptr);

    const QString& text() const { return text_; }
    void setText(const QString& text);  // plain text; what the user reads is localized by the caller
    void setTextStyle(TextStyle style);
    void setFont(const QFont& font);
    void setColor(const ThemeColor& color);
    void setHighlightedColor(const ThemeColor& color);  // while its row is selected or pressed
    void setHighlighted(bool highlighted);
    void setAlignment(Qt::Alignment alignment);  // left and vertically centred by default
    void setLines(int lines);                    // 1 by default; 0 for as many as it takes
    void setElide(Qt::TextElideMode mode);       // the middle by default
    void setCounts(int from);                    // of two lines, the last shows by all means what begins here
    void setTabular(bool tabular);               // all figures equally wide, for times that run

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    bool hasHeightForWidth() const override { return lines_ != 1; }
    int heightForWidth(int width) const override;

    static int textWidth(const QString& text, const QFont& font);

  protected:
    void paintEvent(QPaintEvent* event) override;
    void paintText(const QRect& area);

  private:
    QString text_;
    ThemeColor color_ = ColorRole::Text;
    ThemeColor highlightedColor_ = ColorRole::Accent;
    bool highlighted_ = false;
    Qt::Alignment alignment_ = Qt::AlignLeft | Qt::AlignVCenter;
    int lines_ = 1;
    Qt::TextElideMode elide_ = Qt::ElideMiddle;
    int counts_ = 0;
    bool tabular_ = false;
};
