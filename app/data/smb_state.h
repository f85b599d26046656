#pragma once

#include <atomic>

// What is going on with SMB now; screens look here before they begin more. Any thread.
namespace SmbState {

// Something that several may be doing at once. It is under way while any of its scopes lives.
class Activity {
  public:
    class Scope {
      public:
        explicit Scope(Activity& activity) : activity_(activity) { activity_.scopes_++; }
        ~Scope() { activity_.scopes_--; }
        Scope(const Scope&) = delete;

      private:
        Activity& activity_;
    };

    explicit operator bool() const { return scopes_ > 0; }

  private:
    std::atomic<int> scopes_ = 0;
};

inline Activity isLoading;           // hosts are being discovered
inline Activity isTransferring;      // a folder is being listed, or a file downloaded
inline Activity isFetchingSubtitle;  // for the film that plays

}  // namespace SmbState
