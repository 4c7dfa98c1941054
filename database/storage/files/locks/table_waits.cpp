// A waiting session locks one byte far beyond the end of the file. The byte's position tells what
// it waits for:
//
//   kWaits + (session << 34) + (start page of the locks file << 3) + type of the lock
//
// or, when its user waits as a session of another file:
//
//   kOtherFiles + (session << 34) + (mark of that file % 127 << 27) + session there
//
// Behind that byte, it locks mark / 127 + 1 more, so that the length tells the rest of the mark. Older libraries lock
// the byte alone, and look at nothing else.
//
// Other processes search the session's whole range for its lock. When the process ends, the system
// releases it.

#include "table_waits.h"

namespace krv {
namespace {

constexpr int64_t kWaits = int64_t{1} << 61;
constexpr int64_t kOtherFiles = int64_t{3} << 61;
constexpr int kTypeBits = 3, kSessionBits = 34, kOtherSessionBits = 27;

int64_t PositionOf(int32_t session, TKRVTableWait wait) {
  return kWaits + (int64_t{session} << kSessionBits) + (int64_t{wait.locksPage} << kTypeBits) +
         static_cast<int64_t>(wait.type);
}

// Decodes the position of such a lock.
TKRVTableWait WaitAt(int64_t position) {
  const int64_t told = position & ((int64_t{1} << kSessionBits) - 1);
  return {static_cast<int32_t>(told >> kTypeBits),
          static_cast<TKRVTableLockType>(told & ((1 << kTypeBits) - 1))};
}

constexpr int64_t kPlacedMarks = 127;  // that a position can tell apart

int64_t PositionOf(int32_t session, TKRVWaitInOtherFile wait) {
  return kOtherFiles + (int64_t{session} << kSessionBits) +
         (wait.file % kPlacedMarks << kOtherSessionBits) + wait.session;
}

int64_t LengthOf(TKRVWaitInOtherFile wait) { return wait.file / kPlacedMarks + 2; }

}  // namespace

void TKRVTableWaits::Tell(int32_t session, TKRVTableWait wait) const {
  file_.LockByte(PositionOf(session, wait));
}

void TKRVTableWaits::End(int32_t session, TKRVTableWait wait) const {
  file_.UnlockByte(PositionOf(session, wait));
}

std::vector<TKRVTableWait> TKRVTableWaits::FindAllElsewhere() const {
  std::vector<TKRVTableWait> waits;
  for (const auto& lock : file_.FindLocksElsewhere(kWaits, kWaits))
    waits.push_back(WaitAt(lock.start));
  return waits;
}

std::optional<TKRVTableWait> TKRVTableWaits::FindElsewhere(int32_t session) const {
  const int64_t first = kWaits + (int64_t{session} << kSessionBits);
  const auto found = file_.FindLocksElsewhere(first, int64_t{1} << kSessionBits);
  if (found.empty()) return std::nullopt;
  return WaitAt(found.front().start);
}

void TKRVTableWaits::TellOfOtherFile(int32_t session, TKRVWaitInOtherFile wait) const {
  file_.LockByte(PositionOf(session, wait), LengthOf(wait));
}

void TKRVTableWaits::EndOfOtherFile(int32_t session, TKRVWaitInOtherFile wait) const {
  file_.UnlockByte(PositionOf(session, wait), LengthOf(wait));
}

std::optional<TKRVWaitInOtherFile> TKRVTableWaits::FindInOtherFile(int32_t session) const {
  const int64_t first = kOtherFiles + (int64_t{session} << kSessionBits);
  const auto found = file_.FindLocksElsewhere(first, int64_t{1} << kSessionBits);
  if (found.empty()) return std::nullopt;
  const auto [start, end] = found.front();
  const int64_t place = (start - first) >> kOtherSessionBits, length = end - start;
  return TKRVWaitInOtherFile{
      .file = place + (length > 1 ? (length - 2) * kPlacedMarks : 0),
      .session = static_cast<int32_t>((start - first) & ((1 << kOtherSessionBits) - 1)),
      .isWholeMark = length > 1};
}

bool TKRVWaitInOtherFile::IsIn(uint64_t number) const {
  return isWholeMark ? file == MarkOfFile(number) : file == MarkOfFile(number) % kPlacedMarks;
}

}  // namespace krv
