#pragma once

#include <QString>
#include <atomic>
#include <optional>

#include "app/transfer/ftp/ftp_data_connection.h"

class FtpServer;

// One client of the FTP server: reads its lines and answers them, one after the other. ftp_connection.cpp has the lines
// and the paths, ftp_verbs.cpp what each verb does.
class FtpConnection {
  public:
    FtpConnection(const TcpSocket& socket, FtpServer& server, std::atomic<bool>& isLoggedIn);

    void serve();  // until the client has left, or the socket is shut

  private:
    enum class Needs { nothing, argument, login, loginAndArgument };
    struct Handler {
        const char* name;  // as the table of verbs calls it
        void (FtpConnection::*run)(const QString& argument);
        Needs needs;
    };
    static const Handler* handlerNamed(const QString& name);

    bool await(short events, int milliseconds = -1) const;
    bool readMore();
    void handleLine(const QByteArray& bytes);
    void sendMessage(const QString& text);
    bool clientGaveUp();

    QString rootedPath(const QString& name) const;  // empty when it is hidden or outside the library
    QString visibleCurrentDir() const;
    bool changedCurrentDirectoryTo(const QString& name);

    void connectTo(std::optional<uint16_t> port, const QString& reply);
    uint16_t listenForData();
    std::optional<FtpDataConnection> openData(const QString& reply);
    void sendList(const QString& optionsAndName, QStringList (*linesOf)(const QString& folder));
    void endData(std::optional<FtpDataConnection>& data, bool isComplete);

    void doUser(const QString& name);
    void doPass(const QString& password);
    void doQuit(const QString&);
    void doStat(const QString&);
    void doFeat(const QString&);
    void doSyst(const QString&);
    void doNoop(const QString&);
    void doType(const QString& type);
    void doOpts(const QString& option);
    void doPwd(const QString&);
    void doCwd(const QString& name);
    void doCdUp(const QString&);
    void doMkdir(const QString& name);
    void doRmd(const QString& name);
    void doDele(const QString& name);
    void doRnfr(const QString& name);
    void doRnto(const QString& name);
    void doSize(const QString& name);
    void doMlst(const QString&);
    void doList(const QString& optionsAndName);
    void doNlst(const QString& optionsAndName);
    void doRest(const QString& place);
    void doRetr(const QString& name);
    void doStor(const QString& name);
    void doPasv(const QString&);
    void doEpsv(const QString&);
    void doPort(const QString& address);
    void doLprt(const QString& address);
    void doEprt(const QString& address);

    const TcpSocket& socket_;
    FtpServer& server_;
    const QString baseDir_;
    QByteArray input_;  // not yet handled
    bool isOver_ = false;
    std::atomic<bool>& isLoggedIn_;
    QString currentUser_;
    QString currentDir_;
    QString rnfrFilename_;
    qint64 transferStart_ = 0;  // of the next one alone
    std::optional<FtpDataConnection> dataConnection_;
};
