#pragma once

#include <QUrl>

#include "platform/ui/touch/scroll_view.h"

// A page of simple HTML in the theme's colours, without a web engine. A link to a place on the page scrolls there; all
// others go to the desktop.
class PageView : public ScrollView {
    Q_OBJECT
  public:
    explicit PageView(QWidget* parent = nullptr);

    void setHtml(const QString& html);  // and shows its start
    void follow(const QUrl& link);      // as if tapped

  private:
    class Sheet;
    Sheet* sheet_;
};
