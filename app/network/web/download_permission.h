#pragma once

#include <QObject>
#include <stop_token>

// Whether the web browser offers downloads. Whoever ships Vesmira can name two check pages in the settings: while one
// of them exists, or can't be asked for lack of a network, downloads are off (all, or those from the internet). Without
// such pages, as usual, nothing is sent and everything is offered.
class DownloadPermission : public QObject {
  public:
    DownloadPermission();  // asks in the background
    ~DownloadPermission() override;

    bool offers(const QString& address) const;

  private:
    void askCheckPage(const char* pageSetting, const char* passed, bool& flag);

    bool networkDownloadLocalAvailable_ = false, networkDownloadInternalAvailable_ = false;
    std::stop_source asking_;
};
