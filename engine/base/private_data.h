// The private record of a pluggable part: made by the part, released by whoever owns the instance.
#pragma once
#include <memory>
#include <utility>

class private_data {
  public:
    template <class T, class... Args>
    T& make(Args&&... args) {
        auto record = std::make_shared<T>(std::forward<Args>(args)...);
        T& result = *record;
        replace_by(std::move(record));
        return result;
    }
    template <class T>
    T& get() const {
        return *static_cast<T*>(record_.get());
    }
    void adopt(std::shared_ptr<void> record) { replace_by(std::move(record)); }
    // Only points at a record that somebody else owns.
    template <class T>
    void lend(T& record) {
        replace_by(pointer_to(&record));
    }
    void reset() { replace_by(nullptr); }
    explicit operator bool() const { return record_ != nullptr; }

  private:
    static std::shared_ptr<void> pointer_to(void* record) { return {std::shared_ptr<void>(), record}; }
    // What a record closes may still call back, and looks for the record here until it is gone.
    void replace_by(std::shared_ptr<void> next) {
        std::exchange(record_, pointer_to(record_.get())).reset();
        record_ = std::move(next);
    }

    std::shared_ptr<void> record_;
};
