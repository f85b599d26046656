#pragma once

#include <memory>
#include <optional>

#include "platform/net/cast/cast_device_manager.h"
#include "platform/net/service_browser.h"

// Finds cast receivers, lets the user choose one, holds the connection to it and tells the user what goes wrong with
// it. There is one for the whole application. Main thread.
class CastReceivers : public QObject {
    Q_OBJECT
  public:
    using Device = ServiceBrowser::Service;

    static CastReceivers& shared();
    static QString friendlyName(const Device& device);
    static void showError(const QString& description);

    void setSearching(bool scans);
    QList<Device> devices() const;

    void chooseDevice(QWidget* sender);  // or, with one chosen, offers to disconnect
    void connectToReceiver(const Device& device);
    void leaveReceiver();
    const std::optional<Device>& selectedDevice() const { return selectedDevice_; }  // also while it connects
    bool isConnected() const { return deviceManager_.isConnected(); }
    bool isReceiverReady() const { return deviceManager_.isApplicationOn(); }
    CastDeviceManager& deviceManager() { return deviceManager_; }

    bool sendsFilms = false;  // items that the receiver can play go there; off with each disconnection
    bool hasPlayed = false;   // one of them, since it was chosen or has last failed

  signals:
    void changed();                     // the devices, the chosen one or its connection
    void didDisconnect(bool byItself);  // rather than because the user wanted it

  private:
    CastReceivers();
    void devicesChanged();
    void offerDisconnecting(QWidget* sender);
    void deviceDisconnected(bool byItself);

    std::unique_ptr<ServiceBrowser> deviceScanner_;
    QStringList deviceNames_;  // of devices()
    CastDeviceManager deviceManager_;
    std::optional<Device> selectedDevice_;
};
