#include "app/convert/background_conversion.h"

#include <QCoreApplication>

#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

BackgroundConversion::BackgroundConversion() : QObject(qApp) {
    connect(qApp, &QCoreApplication::aboutToQuit, this, &BackgroundConversion::cancelConversion);
}

BackgroundConversion& BackgroundConversion::shared() {
    static auto& one = *new BackgroundConversion;
    return one;
}

QString BackgroundConversion::wholeFileOf(const QString& preview) {
    for (const QString ending : {".mp4", ".mov"})
        if (const QString tail = "_Preview" + ending; preview.endsWith(tail))
            return preview.chopped(tail.size()) + ending;
    return {};
}

void BackgroundConversion::startConversion(const QString& source, const std::shared_ptr<const Preview>& preview) {
    const QString whole = wholeFileOf(preview->path());
    if (conversion_ || whole.isEmpty()) return;
    conversion_ = Conversion::wholeFile(source, whole);
    preview_ = preview;
    connect(conversion_.get(), &Conversion::progressed, this, &BackgroundConversion::changed);
    connect(conversion_.get(), &Conversion::finished, this, [this](ConversionOutcome outcome) {
        const std::shared_ptr<const Preview> shown = preview_;  // until everybody has gone over to the whole film
        cancelConversion();
        if (outcome == ConversionOutcome::none)
            emit completed(wholeFileOf(shown->path()));
        else
            showNotice(textOf(outcome), "close");
    });
    emit began();
    emit changed();
}

void BackgroundConversion::cancelConversion() {
    conversion_.reset();
    preview_.reset();
    emit changed();
}
