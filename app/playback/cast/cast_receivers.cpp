#include "app/playback/cast/cast_receivers.h"

#include <QCoreApplication>

#include "app/data/settings_store.h"
#include "app/playback/cast/cast_log.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

Q_LOGGING_CATEGORY(castLog, "vesmira.cast", QtInfoMsg)

namespace {

QString descriptionOf(CastDeviceManager::Failure failure) {
    using enum CastDeviceManager::Failure;
    if (failure == unreachable) return localized("%1 doesn't answer. Make sure that it is on and in this network.");
    if (failure == refused) return localized("%1 refused to start its player.");
    return localized("The connection to %1 was lost.");
}

}  // namespace

CastReceivers& CastReceivers::shared() {
    static auto* controller = new CastReceivers;
    return *controller;
}

CastReceivers::CastReceivers() : QObject(qApp) {
    connect(&deviceManager_, &CastDeviceManager::applicationConnected, this, [this] {
        qCDebug(castLog, "connected!!");
        emit changed();
    });
    connect(&deviceManager_, &CastDeviceManager::disconnected, this, [this](CastDeviceManager::Failure failure) {
        if (failure != CastDeviceManager::Failure::none)
            showError(descriptionOf(failure).arg(friendlyName(*selectedDevice_)));
        deviceDisconnected(true);
    });
}

QString CastReceivers::friendlyName(const Device& device) {
    const QString name = device.text.value("fn");
    return name.isEmpty() ? device.name : name;
}

void CastReceivers::showError(const QString& description) {
    (new Alert(localized("Error"), description, {localized("OK")}))->show();
}

void CastReceivers::setSearching(bool scans) {
    deviceScanner_ = scans ? std::make_unique<ServiceBrowser>("_googlecast._tcp") : nullptr;
    if (scans) connect(deviceScanner_.get(), &ServiceBrowser::changed, this, &CastReceivers::devicesChanged);
    devicesChanged();
}

void CastReceivers::devicesChanged() {
    QStringList names;
    for (const Device& device : devices()) names << friendlyName(device);
    for (const QString& name : names)
        if (!deviceNames_.removeOne(name)) qCDebug(castLog, "device found!! %s", qUtf8Printable(name));
    if (!deviceNames_.isEmpty()) qCDebug(castLog, "device not found.");
    deviceNames_ = names;
    emit changed();
}

QList<CastReceivers::Device> CastReceivers::devices() const {
    return deviceScanner_ ? deviceScanner_->services() : QList<Device>();
}

void CastReceivers::chooseDevice(QWidget* sender) {
    if (selectedDevice_) return offerDisconnecting(sender);
    const QList<Device> offered = devices();  // others may come and go while the sheet shows
    auto* sheet = new ActionSheet(localized("Connect to Device"), deviceNames_ + QStringList{localized("Cancel")},
                                  int(offered.size()));
    connect(sheet, &ActionSheet::chosen, this, [this, offered](int button) {
        if (button >= 0 && button < offered.size()) connectToReceiver(offered[button]);
    });
    sheet->show(sender);
}

void CastReceivers::offerDisconnecting(QWidget* sender) {
    QStringList buttons{localized("Disconnect"), localized("Cancel")};
    if (const QString& title = deviceManager_.mediaControlChannel().title(); !title.isEmpty()) buttons.prepend(title);
    const int cancel = int(buttons.size()) - 1, leave = cancel - 1;
    auto* sheet =
        new ActionSheet(localized("Casting to %1").arg(friendlyName(*selectedDevice_)), buttons, cancel, leave);
    connect(sheet, &ActionSheet::chosen, this, [this, leave](int button) {
        if (button == leave) leaveReceiver();
    });
    sheet->show(sender);
}

void CastReceivers::connectToReceiver(const Device& device) {
    leaveReceiver();
    selectedDevice_ = device;
    hasPlayed = false;
    deviceManager_.connectTo(device.address, device.port, SettingsStore::text("CastReceiverApplication"));
    emit changed();
}

void CastReceivers::leaveReceiver() {
    if (!selectedDevice_) return;
    deviceManager_.leave();
    deviceDisconnected(false);
}

void CastReceivers::deviceDisconnected(bool byItself) {
    selectedDevice_.reset();
    sendsFilms = false;
    emit didDisconnect(byItself);
    emit changed();
}
