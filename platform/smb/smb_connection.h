#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/failures/failure.h"
#include "platform/smb/smb_messages.h"

// One login to one SMB server, for one file or folder. Samba's library can neither be interrupted nor be used by two
// threads, so each connection has a process of its own, which ends with the object, at once.
//
// Addresses are "smb://host/share/path", percent-encoded and without a login. Calls wait, on any one thread at a time.
// A failure is an errno value, negated: ECANCELED when given up, EPROTONOSUPPORT when the server knows only SMB 1,
// ELIBACC when the program "vesmira-smb" is missing, ELIBBAD when it doesn't start.
class SmbConnection {
  public:
    struct Login {
        std::string user, password;  // "DOMAIN\user" and "DOMAIN;user" will do; no user: a guest
        bool mayBeNobody = false;    // a refused login goes on anonymously
    };
    struct Entry {
        std::string name;
        int64_t size, date;  // seconds since 1970; shares have neither
        bool isFolder;       // or a share
    };

    // `givesUp` is asked many times a second during each wait. The connection can still be used afterwards.
    SmbConnection(const Login& login, std::function<bool()> givesUp);
    ~SmbConnection();
    SmbConnection(const SmbConnection&) = delete;

    // Hands over a folder's entries, or a server's shares of files, in pieces.
    int list(const std::string& address, const std::function<void(const std::vector<Entry>&)>& take);

    int64_t open(const std::string& address);                    // gives the size
    int64_t read(int64_t position, void* bytes, int64_t count);  // gives how many, perhaps fewer; 0 at the end
    // Hands over all from `position` to `end`, fetching each piece while `take` has the one before. Ends early, without
    // a failure, when the file does or `take` answers false.
    int copy(int64_t position, int64_t end, const std::function<bool(const char* bytes, int64_t count)>& take);

  private:
    int spawn();
    void send(const SmbMessages::Request& request, const std::string& text = {});
    SmbMessages::Reply receive();
    SmbMessages::Reply call(const SmbMessages::Request& request, const std::string& text = {});

    const std::function<bool()> givesUp_;
    int broken_ = 0;  // the failure of every further call
    pid_t process_ = -1;
    int socket_ = -1;
    const char* memory_ = nullptr;
    int owedReplies_ = 0;
    struct {
        int64_t begin = 0, end = 0, nextSize = 0;
    } piece_;  // of the file, that read() has in the memory
};

// What such a failure says to whoever has asked for this address.
Failure smbFailure(int64_t result, const std::string& address, bool hasUser);
