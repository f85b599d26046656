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
        record_ = std::move(record);
        return result;
    }
    template <class T>
    T& get() const {
        return *static_cast<T*>(record_.get());
    }
    void adopt(std::shared_ptr<void> record) { record_ = std::move(record); }
    // Only points at a record that somebody else owns.
    template <class T>
    void lend(T& record) {
        record_ = std::shared_ptr<void>(std::shared_ptr<void>(), &record);
    }
    void reset() { record_.reset(); }
    explicit operator bool() const { return record_ != nullptr; }

  private:
    std::shared_ptr<void> record_;
};
