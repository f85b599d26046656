#pragma once

#include <QImage>
#include <QUrl>

#include "platform/ui/screens/view_controller.h"

class ImageView;
class Label;
class TextField;

enum class SocialService { twitter, facebook, sinaWeibo };

// A post with a picture, to be shown in a navigation controller. The services take pictures only from their own pages:
// sending saves it among the user's pictures, puts it on the clipboard and opens the page for a new post. It dismisses
// itself, unless the picture couldn't be saved.
class SharingSheet : public ViewController {
    Q_OBJECT
  public:
    SharingSheet(SocialService service, const QString& text, const QImage& image, const QString& link);

    static QString nameOf(SocialService service);

  signals:
    void cancelled();

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void send();
    void saved(bool done);
    QUrl page() const;

    const SocialService service_;
    const QString text_, link_;
    const QImage image_;
    Button* sendButton_;
    TextField* field_ = nullptr;
    ImageView* picture_ = nullptr;
    Label* hint_ = nullptr;
};
