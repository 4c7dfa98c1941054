// A waiting session locks one byte far beyond the end of the file. Its place tells everything:
//
//   kWaits + (session << 34) + (start page of the locks file << 3) + type of the lock
//
// Who asks finds the lock, wherever it is in the session's range. It ends with the process.

#include "table_waits.h"

namespace krv {
namespace {

constexpr int64_t kWaits = int64_t{1} << 61;
constexpr int kTypeBits = 3, kSessionBits = 34;

int64_t PositionOf(int32_t session, TKRVTableWait wait) {
  return kWaits + (int64_t{session} << kSessionBits) + (int64_t{wait.locksPage} << kTypeBits) +
         static_cast<int64_t>(wait.type);
}

}  // namespace

void TKRVTableWaits::Tell(int32_t session, TKRVTableWait wait) const {
  file_.LockByte(PositionOf(session, wait));
}

void TKRVTableWaits::End(int32_t session, TKRVTableWait wait) const {
  file_.UnlockByte(PositionOf(session, wait));
}

std::optional<TKRVTableWait> TKRVTableWaits::FindElsewhere(int32_t session) const {
  const int64_t first = kWaits + (int64_t{session} << kSessionBits);
  const auto found = file_.FindLocksElsewhere(first, int64_t{1} << kSessionBits);
  if (found.empty()) return std::nullopt;
  const int64_t told = found.front().start - first;
  return TKRVTableWait{static_cast<int32_t>(told >> kTypeBits),
                       static_cast<TKRVTableLockType>(told & ((1 << kTypeBits) - 1))};
}

}  // namespace krv
