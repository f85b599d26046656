/*
 * Cuts a picture's rows into bands and shares them out among a lasting pool of threads.
 * for_each_band() works out the cuts, run_side_by_side() hands the bands as numbered jobs to the
 * pool, and the calling thread takes jobs like the helpers. When the pool is busy or of no use,
 * the caller runs every job itself in a plain loop.
 */
#include "engine/video/bands.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

int filter_threads;

namespace {

constexpr int fewest_rows = 32;  // waking a thread takes longer than less would

int thread_count() {
    static const int processors = std::clamp(int(std::thread::hardware_concurrency()), 1, 8);
    return filter_threads > 0 ? filter_threads : processors;
}

// Jobs go to whoever is free, so nobody waits for a helper that the system hasn't woken yet.
class helpers {
  public:
    // False when they are at other work.
    bool run(int count, const std::function<void(int)>& work) {
        std::unique_lock lock(mutex_);
        // Set while a batch runs. A job that calls in again also ends here, instead of waiting for
        // itself.
        if (work_) return false;
        threads_.reserve(size_t(thread_count()));
        // One fewer than the count, because the caller works too.
        while (int(threads_.size()) < thread_count() - 1)
            threads_.emplace_back([this](std::stop_token stop) { help(stop); });
        work_ = &work;
        next_ = 0;
        count_ = unfinished_ = count;
        posted_.notify_all();
        take_jobs(lock);
        // The caller has run out of jobs, but helpers may still be in theirs, and `work` must
        // outlive them.
        finished_.wait(lock, [this] { return unfinished_ == 0; });
        work_ = nullptr;
        return true;
    }

  private:
    void help(std::stop_token stop) {
        std::unique_lock lock(mutex_);
        while (posted_.wait(lock, stop, [this] { return next_ < count_; })) take_jobs(lock);
    }

    void take_jobs(std::unique_lock<std::mutex>& lock) {
        while (next_ < count_) {
            const int job = next_++;
            // Jobs run without the lock, or only one could run at a time.
            lock.unlock();
            (*work_)(job);
            lock.lock();
            if (--unfinished_ == 0) finished_.notify_one();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any posted_, finished_;
    const std::function<void(int)>* work_ = nullptr;
    int next_ = 0, count_ = 0, unfinished_ = 0;
    std::vector<std::jthread> threads_;  // last, so that they end first
};

}  // namespace

void run_side_by_side(int count, const std::function<void(int job)>& work) {
    static helpers pool;
    if (count > 1 && thread_count() > 1 && pool.run(count, work)) return;
    for (int job = 0; job < count; job++) work(job);
}

void for_each_band(int rows, int unit, const std::function<void(int first, int end)>& work) {
    if (rows <= 0) return;
    const int units = (rows + unit - 1) / unit;
    const int bands = std::clamp(rows / fewest_rows, 1, std::min(thread_count(), units));
    // With 100 rows, a unit of 4 and 8 threads, there are 25 units and 3 bands, which start at
    // rows 0, 32 and 64.
    const auto start = [&](int band) { return std::min(units * band / bands * unit, rows); };
    run_side_by_side(bands, [&](int band) { work(start(band), start(band + 1)); });
}
