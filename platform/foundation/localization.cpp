#include "platform/foundation/localization.h"

#include <QDir>
#include <QHash>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocale>
#include <memory>
#include <mutex>

namespace {

struct Language {
    QString name;
    QHash<QString, QString> texts;
};

// The first language that the user asks for and that there are texts in. Chinese has two, by its script.
QString systemLanguage() {
    const QStringList known = languages();
    for (const QString& wanted : QLocale::system().uiLanguages()) {
        const QLocale locale(wanted);
        for (const QString& name : known) {
            const QLocale ours(name);
            if (ours.language() == locale.language() && ours.script() == locale.script()) return name;
        }
    }
    return known.first();
}

std::shared_ptr<const Language> load(const QString& name) {
    auto language = std::make_shared<Language>();
    const QDir folder(QStringLiteral(":/translations/") + name);
    language->name = folder.exists() ? name : QStringLiteral("en");
    for (const QString& entry : folder.entryList({QStringLiteral("*.json")}, QDir::Files)) {
        QFile file(folder.filePath(entry));
        if (!file.open(QIODevice::ReadOnly)) continue;
        const QJsonObject texts = QJsonDocument::fromJson(file.readAll()).object();
        for (auto text = texts.begin(); text != texts.end(); ++text) {
            language->texts.insert(text.key(), text->toString());
        }
    }
    return language;
}

std::mutex language_mutex;
auto& chosen = *new std::shared_ptr<const Language>;  // other threads may still ask while the process ends

std::shared_ptr<const Language> current() {
    const std::lock_guard lock(language_mutex);
    if (!chosen) chosen = load(systemLanguage());
    return chosen;
}

}  // namespace

QString localized(const QString& english) {
    return current()->texts.value(english, english);
}

QString localized(const char* english) {
#ifndef QT_NO_DEBUG
    static const auto& known = *new QHash(load(languages().last())->texts);
    Q_ASSERT_X(known.isEmpty() || known.contains(english) || !*english, english, "has no translations");
#endif
    return localized(QString(english));
}

QString localized(const Failure& failure) {
    return localized(failure.sentence()).replace("%1", QString::fromStdString(failure.argument));
}

QStringList languages() {
    return QStringList(QStringLiteral("en")) + QDir(QStringLiteral(":/translations")).entryList(QDir::Dirs);
}

QString preferredLanguage() {
    return current()->name;
}

void setPreferredLanguage(const QString& language) {
    const std::lock_guard lock(language_mutex);
    chosen = load(language);
}
