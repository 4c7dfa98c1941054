// The connections that one operation holds until it ends.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "connection_lock.h"

namespace krv {

// Each entry stands for one successful lock call, so a connection added twice is also unlocked
// twice. The shared pointers keep the locks alive until then.
class TKRVHeldConnections {
 public:
  explicit TKRVHeldConnections(bool mayGiveUp = true) : mayGiveUp_(mayGiveUp) {}
  ~TKRVHeldConnections() { Release(); }
  TKRVHeldConnections(const TKRVHeldConnections&) = delete;
  TKRVHeldConnections& operator=(const TKRVHeldConnections&) = delete;

  void Add(std::shared_ptr<TKRVConnectionLock> connection) {  // waits for it
    // Locking comes first: if it throws, nothing has been kept that Release would unlock.
    connection->lock(mayGiveUp_);
    Keep(std::move(connection));
  }
  bool TryToAdd(std::shared_ptr<TKRVConnectionLock> connection) {  // false: another thread has it
    if (!connection->try_lock()) return false;
    Keep(std::move(connection));
    return true;
  }
  void Release() {
    for (; !others_.empty(); others_.pop_back()) others_.back()->unlock();
    // The exchange empties first_, so that the destructor finds nothing left to unlock after an
    // explicit Release.
    if (first_) std::exchange(first_, nullptr)->unlock();
  }

 private:
  void Keep(std::shared_ptr<TKRVConnectionLock> connection) {
    first_ ? others_.push_back(std::move(connection)) : void(first_ = std::move(connection));
  }

  const bool mayGiveUp_;
  std::shared_ptr<TKRVConnectionLock> first_;
  std::vector<std::shared_ptr<TKRVConnectionLock>> others_;  // mostly empty
};

}  // namespace krv
