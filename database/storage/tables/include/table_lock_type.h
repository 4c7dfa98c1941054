// Locks on a table of a file that several processes have open.
#pragma once

#include <cstdint>

#include "krv_exception.h"

namespace krv {

// What the holder does with the table. The values are stored in the file.
enum class TKRVTableLockType : uint8_t {
  Open = 0,
  Read = 1,         // keeps others from writing
  Edit = 2,         // of records, which are locked one by one
  Transaction = 3,  // with changes that others don't see yet
  Write = 4,
  Exclusive = 6,
};

enum class TKRVLockAnswer : uint8_t {
  Locked,
  Busy,     // until others let theirs go
  Refused,  // the session itself has a lock that doesn't go with this one
};

// Thrown when another user's lock keeps a table from being opened now. Retry without holding any
// lock, so that the other user can finish.
class TKRVTableInUse : public EKRVException {
 public:
  explicit TKRVTableInUse(const EKRVException& failure) : EKRVException(failure) {}
};

}  // namespace krv
