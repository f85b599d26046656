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

QString systemLanguage() {
    for (const QString& wanted : QLocale::system().uiLanguages()) {
        const QLocale locale(wanted);
        switch (locale.language()) {
            case QLocale::English:
                return QStringLiteral("en");
            case QLocale::Russian:
                return QStringLiteral("ru");
            case QLocale::Chinese: {
                const bool traditional =
                    locale.script() == QLocale::TraditionalHanScript || locale.territory() == QLocale::Taiwan ||
                    locale.territory() == QLocale::HongKong || locale.territory() == QLocale::Macao;
                return traditional ? QStringLiteral("zh-Hant") : QStringLiteral("zh-Hans");
            }
            default:
                break;
        }
    }
    return QStringLiteral("en");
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

QString preferredLanguage() {
    return current()->name;
}

void setPreferredLanguage(const QString& language) {
    const std::lock_guard lock(language_mutex);
    chosen = load(language);
}
