// The small controls: switch, segments, progress, activity, pictures.
#pragma once

#include <QBasicTimer>
#include <QElapsedTimer>
#include <QHash>
#include <QImage>
#include <QStringList>

#include "platform/ui/controls/icon.h"
#include "platform/ui/view.h"

class SwitchControl : public View {
    Q_OBJECT
  public:
    explicit SwitchControl(QWidget* parent = nullptr);

    bool isOn() const { return on_; }
    void setOn(bool on);  // doesn't emit toggled()
    void toggle();        // as if tapped

    QSize sizeHint() const override;

  signals:
    void toggled(bool on);  // by the user only

  protected:
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

  private:
    void slideTo(bool on);

    bool on_ = false;
    double place_ = 0;  // of the knob, 0 to 1
};

class SegmentedControl : public View {
    Q_OBJECT
  public:
    explicit SegmentedControl(const QStringList& titles = {}, QWidget* parent = nullptr);

    int count() const { return titles_.size(); }
    void setTitles(const QStringList& titles);
    void setTitle(int index, const QString& title);
    // For those who can't see it, where the title alone doesn't tell.
    void setAccessibleTitle(int index, const QString& name, const QString& hint = {});
    QString accessibleTitle(int index) const;
    QString accessibleHint(int index) const;
    int selected() const { return selected_; }
    void setSelected(int index);  // -1 for none; doesn't emit tapped()

    void tap(int index);  // as if tapped
    QRect segmentRect(int index) const;
    QSize sizeHint() const override;

  signals:
    void tapped(int index);  // also when that segment was selected already

  protected:
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

  private:
    int indexAt(QPointF position) const;

    QStringList titles_;
    QHash<int, std::pair<QString, QString>> accessibleTitles_;
    int selected_ = 0;
    int pressed_ = -1;
    double place_ = 0;  // of the selection on its way
};

class ProgressBar : public View {
    Q_OBJECT
  public:
    explicit ProgressBar(QWidget* parent = nullptr);

    double value() const { return value_; }
    void setValue(double value);  // 0 to 1
    QSize sizeHint() const override;

  protected:
    void paintEvent(QPaintEvent* event) override;

  private:
    double value_ = 0;
};

// Turns while something is under way, and is hidden otherwise.
class ActivityIndicator : public View {
    Q_OBJECT
  public:
    enum class Size { Small = 20, Large = 40 };
    explicit ActivityIndicator(Size size = Size::Small, QWidget* parent = nullptr);

    bool isRunning() const { return running_; }
    void start();
    void stop();
    void setColor(const ThemeColor& color);
    QSize sizeHint() const override;

  protected:
    void paintEvent(QPaintEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

  private:
    Size size_;
    ThemeColor color_ = ColorRole::Secondary;
    bool running_ = false;
    QBasicTimer timer_;
    QElapsedTimer clock_;
};

enum class ImageFit { Fit, Fill, Stretch, Centre };

class ImageView : public View {
    Q_OBJECT
  public:
    explicit ImageView(QWidget* parent = nullptr);

    const QImage& image() const { return image_; }
    void setImage(const QImage& image);
    void setIcon(const Icon& icon, const ThemeColor& color = ColorRole::Secondary);  // instead of an image
    void setFit(ImageFit fit);
    QSize sizeHint() const override;

  protected:
    void paintEvent(QPaintEvent* event) override;

  private:
    QImage image_;
    QPixmap scaled_;  // to the size on screen, so that repaints are cheap
    Icon icon_;
    ThemeColor color_ = ColorRole::Secondary;
    ImageFit fit_ = ImageFit::Fit;
};

// A hairline.
class Separator : public View {
    Q_OBJECT
  public:
    explicit Separator(QWidget* parent = nullptr);
    QSize sizeHint() const override;
};
