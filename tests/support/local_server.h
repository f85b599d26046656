// Starts tests/support/servers.py and ends it with the object.
#pragma once
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <string>

class local_server {
  public:
    local_server(const std::string& kind, const std::string& folder);  // "http", "ftp", ...
    ~local_server();
    local_server(const local_server&) = delete;

    int port() const { return port_; }  // 0 when it didn't start
    std::string url(const std::string& path, const std::string& login = "") const;
    // From now on nobody hears from it, though the network still takes what is sent, and gives out what is under way.
    void freeze() const { kill(pid_, SIGSTOP); }
    void thaw() const { kill(pid_, SIGCONT); }
    // Ends the process that serves the newest SMB connection, and nothing else.
    void drop_smb_connection() const;

  private:
    std::string kind_;
    int port_ = 0;
    int pid_ = -1;
    int input_ = -1;
};

inline local_server::local_server(const std::string& kind, const std::string& folder) : kind_(kind) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) || pipe2(output, O_CLOEXEC)) return;
    pid_ = fork();
    if (pid_ == 0) {
        dup2(input[0], 0);
        dup2(output[1], 1);
        execl("/usr/bin/python3", "/usr/bin/python3", VESMIRA_TEST_SUPPORT "/servers.py", kind.c_str(), folder.c_str(),
              nullptr);
        _exit(127);
    }
    close(input[0]);
    close(output[1]);
    input_ = input[1];
    if (FILE* answer = fdopen(output[0], "r")) {
        if (fscanf(answer, "%d", &port_) != 1) port_ = 0;
        fclose(answer);
    }
}

inline local_server::~local_server() {
    close(input_);
    if (pid_ <= 0) return;
    thaw();
    waitpid(pid_, nullptr, 0);
}

inline void local_server::drop_smb_connection() const {
    const auto newest_child = [](int pid) {
        const std::string process = "/proc/" + std::to_string(pid);
        std::ifstream children(process + "/task/" + std::to_string(pid) + "/children");
        int child = 0;
        while (children >> child) continue;
        return child;
    };
    if (const int server = newest_child(pid_)) kill(newest_child(server), SIGKILL);
}

inline std::string local_server::url(const std::string& path, const std::string& login) const {
    const std::string host = kind_ == "https" ? "localhost:" : "127.0.0.1:";
    return kind_ + "://" + login + (login.empty() ? "" : "@") + host + std::to_string(port_) + "/" + path;
}
