/*
 * Reads, stores and removes passwords through the Secret Service on the session bus, with blocking
 * calls. Every public method begins with isThere(), which opens the shared session and registers
 * the types that later calls put on the bus. Items are then searched for, and locked ones
 * unlocked. Where the service wants the user's consent it answers with the path of a prompt, and
 * Question waits in an event loop of its own until that is settled.
 */
#include "platform/foundation/secret_service.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusObjectPath>
#include <QDBusServiceWatcher>
#include <QDBusVariant>
#include <QEventLoop>
#include <mutex>

#include "platform/foundation/localization.h"
#include "platform/foundation/session_bus.h"

// A secret as the bus carries it. The order of the fields is part of the protocol, so both
// operators below must keep it.
struct KeptSecret {
    QDBusObjectPath session;
    QByteArray parameters, value;
    QString contentType;
};
Q_DECLARE_METATYPE(KeptSecret)

QDBusArgument& operator<<(QDBusArgument& argument, const KeptSecret& secret) {
    argument.beginStructure();
    argument << secret.session << secret.parameters << secret.value << secret.contentType;
    argument.endStructure();
    return argument;
}

const QDBusArgument& operator>>(const QDBusArgument& argument, KeptSecret& secret) {
    argument.beginStructure();
    argument >> secret.session >> secret.parameters >> secret.value >> secret.contentType;
    argument.endStructure();
    return argument;
}

using Secrets = QMap<QDBusObjectPath, KeptSecret>;
using ObjectPaths = QList<QDBusObjectPath>;
Q_DECLARE_METATYPE(Secrets)

namespace {

constexpr char service[] = "org.freedesktop.secrets", root[] = "/org/freedesktop/secrets";
constexpr char serviceInterface[] = "org.freedesktop.Secret.Service";

QDBusMessage send(const QString& path, const char* interface, const char* method, const QVariantList& arguments) {
    QDBusMessage message = QDBusMessage::createMethodCall(service, path, interface, method);
    message.setArguments(arguments);
    return QDBusConnection::sessionBus().call(message);
}

// An empty list stands for a failed call. Callers check the size before they take anything out.
QVariantList call(const QString& path, const char* interface, const char* method, const QVariantList& arguments) {
    const QDBusMessage reply = send(path, interface, method, arguments);
    return reply.type() == QDBusMessage::ReplyMessage ? reply.arguments() : QVariantList();
}

// Turns the answer of a question to the user into the end of a wait. So does the end of whoever asks it, and ours.
class Question : public QObject {
    Q_OBJECT
  public:
    // False when the user refuses. "/" means that there is nothing to ask.
    static bool ask(const QString& prompt) {
        if (prompt == "/") return true;
        // What a path becomes when the answer held none.
        if (prompt.isEmpty()) return false;
        Question question;
        constexpr char interface[] = "org.freedesktop.Secret.Prompt";
        QDBusConnection bus = QDBusConnection::sessionBus();
        // Connected before the prompt is shown, so that a quick answer isn't missed.
        bus.connect(service, prompt, interface, "Completed", &question, SLOT(answered(bool, QDBusVariant)));
        const QDBusServiceWatcher keeper(service, bus, QDBusServiceWatcher::WatchForUnregistration);
        connect(&keeper, &QDBusServiceWatcher::serviceUnregistered, &question.loop_, &QEventLoop::quit);
        connect(qApp, &QCoreApplication::aboutToQuit, &question.loop_, &QEventLoop::quit);
        if (send(prompt, interface, "Prompt", {QString()}).type() != QDBusMessage::ReplyMessage) return false;
        question.loop_.exec();
        // The wait ended without an answer, because the keeper went or we are quitting: the prompt
        // shouldn't stay behind.
        if (!question.isAnswered_) bus.send(QDBusMessage::createMethodCall(service, prompt, interface, "Dismiss"));
        return question.accepted_;
    }

  private slots:
    void answered(bool dismissed, const QDBusVariant&) {
        isAnswered_ = true;
        accepted_ = !dismissed;
        loop_.quit();
    }

  private:
    QEventLoop loop_;
    bool isAnswered_ = false, accepted_ = false;
};

// The answer is what could be unlocked at once and a prompt for the rest. If all was open already
// the prompt is "/", and this is true without asking.
bool unlock(const ObjectPaths& what) {
    const QVariantList answer = call(root, serviceInterface, "Unlock", {QVariant::fromValue(what)});
    return answer.size() == 2 && Question::ask(answer[1].value<QDBusObjectPath>().path());
}

// Passwords travel in the clear on the bus, which belongs to this user alone.
QDBusObjectPath openSession() {
    const QVariantList answer = call(root, serviceInterface, "OpenSession",
                                     {QStringLiteral("plain"), QVariant::fromValue(QDBusVariant(QString()))});
    return answer.size() == 2 ? answer[1].value<QDBusObjectPath>() : QDBusObjectPath();
}

// With the keeper that runs now, which may have been started, or started again, since the last time. One that couldn't
// be started isn't tried again.
QDBusObjectPath session() {
    // Guards the two below, as callers come from any thread.
    static std::mutex mutex;
    static QString keeper;
    static std::optional<QDBusObjectPath> path;
    const std::lock_guard lock(mutex);
    // The unique name of the process behind the service, such as ":1.42". It changes when the
    // keeper is restarted, and a session doesn't outlive its keeper.
    const auto running = [] { return QDBusConnection::sessionBus().interface()->serviceOwner(service).value(); };
    // Only the first time. Qt can't put these types into a message before they are registered.
    if (!path) {
        qDBusRegisterMetaType<KeptSecret>();
        qDBusRegisterMetaType<Secrets>();
        qDBusRegisterMetaType<SecretService::Attributes>();
    }
    if (!path || running() != keeper) {
        path = openSession();
        // Read after opening, since that call may have started the keeper. If it couldn't, the
        // name stays empty and equals running() the next time, so the failed path is kept until a
        // keeper appears.
        keeper = running();
    }
    return *path;
}

// Where new items go. There may be none yet, on a phone that logs in by itself or in a new desktop: then one is made,
// for which the keeper asks the user for a password. Who refuses isn't asked again.
QDBusObjectPath defaultKeyring() {
    const auto find = [] {
        const QVariantList answer = call(root, serviceInterface, "ReadAlias", {QStringLiteral("default")});
        const auto keyring = answer.isEmpty() ? QDBusObjectPath() : answer[0].value<QDBusObjectPath>();
        // The service says "/" for no keyring; callers test for an empty path.
        return keyring.path() == "/" ? QDBusObjectPath() : keyring;
    };
    static std::mutex mutex;
    static bool isRefused = false;
    // Held while the user is asked, so that two threads don't both make a keyring.
    const std::lock_guard lock(mutex);
    // Looked up even after a refusal, as a keyring may have been made elsewhere since.
    if (const QDBusObjectPath keyring = find(); !keyring.path().isEmpty() || isRefused) return keyring;
    const QVariantMap properties{{"org.freedesktop.Secret.Collection.Label", localized("Default keyring")}};
    const QVariantList answer =
        call(root, serviceInterface, "CreateCollection", {properties, QStringLiteral("default")});
    // A failed call counts as a refusal too, until the program ends.
    isRefused = answer.size() != 2 || !Question::ask(answer[1].value<QDBusObjectPath>().path());
    // Asked for anew, because the answer above has no path yet when a prompt came first.
    return find();
}

QVariant onBus(const SecretService::Attributes& attributes) {
    return QVariant::fromValue(attributes);
}

ObjectPaths find(const SecretService::Attributes& attributes) {
    const QVariantList answer = call(root, serviceInterface, "SearchItems", {onBus(attributes)});
    // Two lists: the items that are open and those that are locked.
    if (answer.size() != 2) return {};
    const ObjectPaths open = qdbus_cast<ObjectPaths>(answer[0]), locked = qdbus_cast<ObjectPaths>(answer[1]);
    // One open match is enough to spare the user a prompt. Locked items are unlocked only if
    // nothing else matches.
    if (!open.isEmpty() || locked.isEmpty()) return open;
    // Unlocking doesn't change the paths.
    return unlock(locked) ? locked : ObjectPaths();
}

}  // namespace

bool SecretService::isThere() {
    return hasSessionBus() && !session().path().isEmpty();
}

std::optional<QString> SecretService::secret(const Attributes& attributes) {
    if (!isThere()) return std::nullopt;
    const ObjectPaths items = find(attributes);
    if (items.isEmpty()) return std::nullopt;
    // Answers with a map from item to secret.
    const QVariantList answer =
        call(root, serviceInterface, "GetSecrets", {QVariant::fromValue(items), QVariant::fromValue(session())});
    if (answer.isEmpty()) return std::nullopt;
    const Secrets secrets = qdbus_cast<Secrets>(answer[0]);
    if (secrets.isEmpty()) return std::nullopt;
    // If several items match, the one whose path sorts first wins.
    return QString::fromUtf8(secrets.first().value);
}

bool SecretService::store(const Attributes& attributes, const QString& label, const QString& secret) {
    if (!isThere()) return false;
    const QDBusObjectPath keyring = defaultKeyring();
    // A keyring that exists may still be locked, and items can't be added until it is open.
    if (keyring.path().isEmpty() || !unlock({keyring})) return false;

    const QVariantMap properties{{"org.freedesktop.Secret.Item.Label", label},
                                 {"org.freedesktop.Secret.Item.Attributes", onBus(attributes)}};
    // The session is fetched again here, as the prompts above may have taken long enough for the
    // keeper to restart.
    const KeptSecret kept{session(), {}, secret.toUtf8(), "text/plain; charset=utf8"};
    const QVariantList answer = call(keyring.path(), "org.freedesktop.Secret.Collection", "CreateItem",
                                     {properties, QVariant::fromValue(kept), true});
    // The new item and a prompt; the item is stored only once that is accepted.
    return answer.size() == 2 && Question::ask(answer[1].value<QDBusObjectPath>().path());
}

void SecretService::remove(const Attributes& attributes) {
    if (!isThere()) return;
    // Every match goes, not just the first. Their prompts come one after another, as ask() waits
    // for each.
    for (const QDBusObjectPath& item : find(attributes)) {
        const QVariantList answer = call(item.path(), "org.freedesktop.Secret.Item", "Delete", {});
        // Delete answers with nothing but the prompt, hence index 0 here and 1 elsewhere.
        if (!answer.isEmpty()) Question::ask(answer[0].value<QDBusObjectPath>().path());
    }
}

#include "secret_service.moc"
