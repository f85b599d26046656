/*
 * Loads Qt's translations for the preferred language, replacing those of an earlier call.
 */
#include "platform/foundation/qt_texts.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <QLocale>
#include <QPointer>
#include <QTranslator>

#include "platform/foundation/localization.h"

void localizeQt() {
    static QPointer<QTranslator> translator;
    // Its destructor also takes it out of the application, so English falls back to Qt's built-in
    // texts.
    delete translator;
    const QLocale locale(preferredLanguage());
    if (locale.language() == QLocale::English) return;
    translator = new QTranslator(qApp);
    if (translator->load(locale, "qtbase", "_", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(translator);
}
