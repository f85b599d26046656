#include "engine/control/engine.h"

#include <pthread.h>

#include <csignal>
#include <future>
#include <thread>

#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/control/commands.h"
#include "engine/control/options.h"

std::atomic<bool> engine_has_only_sound, engine_can_seek, engine_draws_subtitles;
std::atomic<double> engine_length, engine_position;
std::atomic<int> engine_seeks;
std::atomic<unsigned> engine_load;
std::atomic<float> engine_balance;

namespace {

std::thread engine_thread;
std::future<void> engine_end;

void queue(std::string_view name, std::vector<mp_cmd_arg_t> arguments = {}, mp_pausing pausing = PAUSING_NONE) {
    mp_input_queue_cmd(*mp_input_make_cmd(name, std::move(arguments), pausing));
}

// The process's signals are the application's.
void block_signals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGPIPE, SIGTERM, SIGCHLD}) sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

void start_engine(std::vector<std::string> arguments) {
    if (engine_thread.joinable()) return;
    std::vector<std::string> files;
    if (read_engine_arguments(arguments, files) != command_line_result::play) return;
    std::promise<void> end;
    engine_end = end.get_future();
    engine_thread = std::thread([files = std::move(files), end = std::move(end)]() mutable {
        pthread_setname_np(pthread_self(), "engine");
        block_signals();
        run_engine(files);
        end.set_value();
    });
}

bool stop_engine(int milliseconds) {
    if (!engine_thread.joinable()) return true;
    queue("quit");
    if (engine_end.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready) {
        engine_thread.join();
        return true;
    }
    mp_msg(MSGT_GLOBAL, MSGL_WARN, "The engine didn't end in time (%s).\n", current_module.load());
    engine_thread.detach();
    return false;
}

void stop_playing() {
    queue("stop");
}

void set_speed(float speed) {
    queue("af_del", {"scaletempo"}, PAUSING_KEEP_FORCE);
    if (speed < 0.999999f || speed > 1.000001f)
        queue("af_add", {"scaletempo"}, PAUSING_KEEP_FORCE);
    else
        mp_msg(MSGT_CPLAYER, MSGL_V, "The normal speed\n");
    queue("set_property", {"speed", std::to_string(speed)}, PAUSING_KEEP_FORCE);
}
