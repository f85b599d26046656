#include "app/convert/background_conversion.h"

#include <QCoreApplication>

#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

BackgroundConversion& BackgroundConversion::shared() {
    static auto& one = *new BackgroundConversion(qApp);
    return one;
}

QString BackgroundConversion::wholeFileOf(const QString& preview) {
    for (const QString ending : {".mp4", ".mov"})
        if (const QString tail = "_Preview" + ending; preview.endsWith(tail))
            return preview.chopped(tail.size()) + ending;
    return {};
}

void BackgroundConversion::startConversion(const QString& source, const QString& preview) {
    const QString whole = wholeFileOf(preview);
    if (conversion_ || whole.isEmpty()) return;
    conversion_ = Conversion::wholeFile(source, whole);
    connect(conversion_.get(), &Conversion::progressed, this, &BackgroundConversion::changed);
    connect(conversion_.get(), &Conversion::finished, this, [this, whole](ConversionOutcome outcome) {
        cancelConversion();
        if (outcome == ConversionOutcome::none)
            emit completed(whole);
        else
            showNotice(textOf(outcome), "close");
    });
    emit began();
    emit changed();
}

void BackgroundConversion::cancelConversion() {
    conversion_.reset();
    emit changed();
}
