/*
 * Asks the accessibility service on the session bus for one property and waits up to two seconds.
 * No bus, an error or a late answer all count as no.
 */
#include "platform/foundation/screen_reader.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>

#include "platform/foundation/session_bus.h"

bool isScreenReaderOn() {
    if (!hasSessionBus()) return false;
    QDBusMessage question =
        QDBusMessage::createMethodCall("org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Get");
    question << QString("org.a11y.Status") << QString("ScreenReaderEnabled");
    // Merely asking would otherwise start that service.
    question.setAutoStartService(false);
    const QDBusMessage answer = QDBusConnection::sessionBus().call(question, QDBus::Block, 2000);
    return answer.type() == QDBusMessage::ReplyMessage &&
           answer.arguments().value(0).value<QDBusVariant>().variant().toBool();
}
