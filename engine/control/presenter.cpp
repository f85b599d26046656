/*
 * Keeps a short queue of pictures and hands them to the screen when a clock reaches their
 * positions. The clock is a position, a moment and a speed, from which the present position is
 * calculated. add() fills the queue, and the loop in show_pictures() empties it, with mutex_
 * released while it draws and shows. Whatever may alter the next deadline raises changes_ and
 * notifies changed_, which wakes the loop. start() comes first, restart() follows a seek. At once,
 * there is no thread, and add() shows the picture itself.
 */
#include "engine/control/presenter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/globals.h"
#include "engine/control/commands.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/vf.h"

namespace {

constexpr size_t pictures_ahead = 3;
constexpr double far_away = 0.1;       // seconds: a jump is better than a long drift
constexpr double settling_time = 1.5;  // seconds

// The decoder still needs its picture as it is. The layer is grey, so the planes of colour can stay shared.
std::shared_ptr<const shown_picture> with_layer(std::shared_ptr<const shown_picture> picture, const osd_layer& layer) {
    if (!layer) return picture;
    constexpr size_t overreach = 64;  // of scalers
    const int stride = picture->strides[0];
    uint8_t* const luma = new uint8_t[size_t(stride) * size_t(picture->height) + overreach];
    auto copy = std::make_shared<shown_picture>(*picture);
    copy->planes[0] = luma;
    // The planes of colour still point into the decoder's picture, so the deleter holds on to it
    // as long as the copy lives.
    copy->memory = std::shared_ptr<const uint8_t>(luma, [colours = picture](const uint8_t* bytes) { delete[] bytes; });
    vf_copy_rows(luma, picture->planes[0], picture->row_bytes(0), picture->height, stride, stride);
    // Deeper samples take two bytes each, so x counts double in the address below. `stride` is in
    // bytes already.
    const bool deep = picture->bits > 8;
    for (const osd_planes& piece : *layer)
        (deep ? vo_draw_alpha_yv12_10 : vo_draw_alpha_yv12)(
            piece.w, piece.h, piece.brightness.data(), piece.transparency.data(), piece.stride,
            luma + ptrdiff_t(piece.y) * stride + (deep ? 2 : 1) * piece.x, stride);
    return copy;
}

}  // namespace

void presenter::start(bool at_once, double position, double speed) {
    // With the old thread gone, the fields below can be set without the lock.
    stop();
    at_once_ = at_once;
    speed_ = speed;
    restart(position);
    if (!at_once) thread_ = std::jthread([this](std::stop_token stop) { show_pictures(stop); });
}

void presenter::stop() {
    // Assigning an empty jthread asks the old one to stop and waits for its end. Only then does
    // the queue belong to this thread alone.
    thread_ = {};
    waiting_.clear();
    shown_ = {};
}

void presenter::restart(double position) {
    std::unique_lock lock(mutex_);
    waiting_.clear();
    shown_ = {};
    show_again_ = false;
    changes_++;
    running_ = false;
    first_ = true;
    base_ = subtitles_at_ = position;
    base_time_ = engine_now();
    changed_.notify_all();
    // The loop may be showing a picture from before the seek. Waiting keeps it from appearing
    // after the return, and releases mutex_, which the loop needs to clear showing_.
    changed_.wait(lock, [this] { return !showing_; });
}

void presenter::run(bool running, double end) {
    {
        std::lock_guard lock(mutex_);
        const engine_time::time_point now = engine_now();
        // Brought up to date before running_ changes, or the length of a pause would count as time
        // played.
        base_ = position_at(now);
        base_time_ = now;
        if (running && !running_) run_since_ = now;
        running_ = running;
        end_ = end;
        changes_++;
    }
    changed_.notify_all();
}

void presenter::set_clock(double position, double speed) {
    {
        std::lock_guard lock(mutex_);
        base_ = position;
        base_time_ = engine_now();
        speed_ = speed;
        changes_++;
    }
    changed_.notify_all();
}

void presenter::set_speed(double speed) {
    // Goes on from the present position, so the new speed doesn't apply to time that has passed.
    if (speed != speed_) set_clock(position(), speed);
}

void presenter::follow(double position, double speed) {
    {
        std::lock_guard lock(mutex_);
        const engine_time::time_point now = engine_now();
        const auto seconds = [&](engine_time::time_point since) {
            return std::chrono::duration<double>(now - since).count();
        };
        const double there = position_at(now), error = position - there;
        // Single measurements are rough: their mean counts, or pictures would tremble with them. The first ones are
        // made while the device starts, and soon outweighed.
        if (running_ && std::abs(error) < far_away) {
            // One second after the start, with the last correction 0.05 s ago, an error of 0.04 s
            // moves the clock by 0.04 * 0.05 / 1.0 = 0.002 s.
            const double settling = std::clamp(seconds(run_since_), 0.02, settling_time);
            position = there + error * std::min(seconds(base_time_) / settling, 1.0);
        }
    }
    // Takes mutex_ itself, so the block above has to release it first.
    set_clock(position, speed);
}

double presenter::position_at(engine_time::time_point time) const {
    if (!running_) return base_;
    // The maximum keeps the clock from falling back when `end_` lies before `base_`.
    return std::min(base_ + speed_ * std::chrono::duration<double>(time - base_time_).count(), std::max(base_, end_));
}

engine_time::time_point presenter::due(double position) const {
    const double seconds = (position - base_) / speed_;
    // An infinite position would overflow the cast below, and one beyond the end isn't reached.
    // Both get a moment far off, until a change makes the loop calculate anew.
    if (seconds > 1e6 || position > std::max(base_, end_)) return base_time_ + std::chrono::hours(300);
    return base_time_ + std::chrono::duration_cast<engine_time::duration>(std::chrono::duration<double>(seconds));
}

double presenter::position() const {
    std::lock_guard lock(mutex_);
    return position_at(engine_now());
}

bool presenter::has_room() const {
    std::lock_guard lock(mutex_);
    return waiting_.size() < pictures_ahead;
}

bool presenter::empty() const {
    std::lock_guard lock(mutex_);
    return waiting_.empty() && !showing_;
}

void presenter::add(std::shared_ptr<const shown_picture> picture, double position, osd_layer layer) {
    if (at_once_) {
        // No lock, as there is no other thread.
        base_ = position;
        if (picture) show_film_picture(with_layer(std::move(picture), layer));
        show_subtitles(position);
        return;
    }
    {
        std::lock_guard lock(mutex_);
        // Pictures have to come in the order of their positions: the loop looks at the front. The
        // caller asks has_room() first, as nothing is refused here.
        waiting_.push_back({std::move(picture), position, std::move(layer)});
        changes_++;
    }
    changed_.notify_all();
}

void presenter::show_meanwhile(std::shared_ptr<const shown_picture> picture) {
    {
        std::lock_guard lock(mutex_);
        // `first_` stays set, so the first picture that add() brings still replaces this one
        // without delay.
        shown_ = {std::move(picture), base_, nullptr};
        show_again_ = true;
        changes_++;
    }
    changed_.notify_all();
}

void presenter::refresh_subtitles(const std::function<osd_layer(const shown_picture&)>& layer_for) {
    {
        std::lock_guard lock(mutex_);
        if (shown_.picture && !running_) {
            // layer_for() runs with mutex_ held and must not call the presenter.
            const osd_layer before = std::exchange(shown_.layer, layer_for(*shown_.picture));
            show_again_ |= shown_.layer != before;
        }
        for (waiting_picture& waiting : waiting_)
            if (waiting.picture) waiting.layer = layer_for(*waiting.picture);
        changes_++;
    }
    changed_.notify_all();
}

// Small corrections of the clock don't take back what has just appeared.
double presenter::subtitle_position(engine_time::time_point time) {
    const double position = position_at(time);
    // After 5.00, a clock set back to 4.96 still gives 5.00, but one at 4.80 is followed.
    if (position > subtitles_at_ || position < subtitles_at_ - far_away) subtitles_at_ = position;
    return subtitles_at_;
}

void presenter::show_pictures(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    while (!stop.stop_requested()) {
        const engine_time::time_point now = engine_now();
        const bool is_due = !waiting_.empty() && (first_ || (running_ && due(waiting_.front().position) <= now));
        // The exchange comes first so that the flag is cleared even if a picture is due, which
        // makes showing the old one again needless.
        if (!std::exchange(show_again_, false) && !is_due) {
            // Noted before the lock is released: a change during show_subtitles() then ends the
            // wait below at once.
            const unsigned seen = changes_;
            const double position = subtitle_position(now);
            lock.unlock();
            const double next_subtitle = show_subtitles(position);
            lock.lock();
            const auto changed = [&] { return changes_ != seen; };
            if (!running_) {
                changed_.wait(lock, stop, changed);
            } else {
                const double next =
                    waiting_.empty() ? next_subtitle : std::min(next_subtitle, waiting_.front().position);
                changed_.wait_for(lock, stop, engine_sleep(due(next) - engine_now()), changed);
            }
            continue;
        }
        // With pictures at 1.00, 1.04 and 1.08 and the clock at 1.05, the first is dropped and the
        // second shown.
        while (running_ && !first_ && waiting_.size() > 1 && due(waiting_[1].position) <= now)
            waiting_.pop_front();  // it would only be seen for a moment
        if (is_due) {
            shown_ = std::move(waiting_.front());
            waiting_.pop_front();
            first_ = false;
            subtitles_at_ = shown_.position;
        }
        // A copy, since restart() or show_meanwhile() may replace `shown_` while the lock is
        // released.
        waiting_picture next = shown_;
        showing_ = true;
        lock.unlock();
        if (next.picture) show_film_picture(with_layer(std::move(next.picture), next.layer));
        if (is_due) show_subtitles(next.position);
        wake_engine();
        lock.lock();
        showing_ = false;
        changed_.notify_all();
    }
}
