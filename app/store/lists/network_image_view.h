#pragma once

#include "app/store/feeds/store_request.h"
#include "platform/ui/controls/controls.h"

// Shows the picture at an address once it has arrived, and an icon until then or if it never does.
class NetworkImageView : public ImageView {
    Q_OBJECT
  public:
    NetworkImageView(QSize size, const Icon& placeholder, QWidget* parent);

    void setAddress(const QString& address);  // gives up the picture asked for before; empty for none
    static void forgetPictures();             // those in memory; the disk keeps its copies

  protected:
    void paintEvent(QPaintEvent* event) override;

  private:
    const Icon placeholder_;
    QString address_;
    std::unique_ptr<StoreRequest> request_;
};
