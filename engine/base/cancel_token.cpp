#include "engine/base/cancel_token.h"

void cancel_token::cancel() {
    cancelled_ = true;
    const std::lock_guard lock(mutex_);
    for (const listener* one : listeners_) one->wake_();
}

cancel_token::listener::listener(cancel_token& token, std::function<void()> wake)
    : token_(token), wake_(std::move(wake)) {
    const std::lock_guard lock(token_.mutex_);
    token_.listeners_.insert(this);
}

cancel_token::listener::~listener() {
    const std::lock_guard lock(token_.mutex_);
    token_.listeners_.erase(this);
}
