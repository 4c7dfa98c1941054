// With room for N sessions, the file has 12 * N bytes:
//
//   t * N + s        locked while session s has the lock of type t, from 0 to 4
//   5 * N + s        locked while session s has a record locked
//   6 * N + 6 * s    the ID of that record, 6 bytes

#include "table_locks_file.h"

#include <array>

namespace krv {
namespace {

constexpr auto kRecordSize = static_cast<int32_t>(TKRVRecordID::kSize);
constexpr auto kWrite = static_cast<size_t>(TKRVTableLockType::Write);

}  // namespace

int32_t TKRVTableLocksFile::CreateFile(int32_t maxConnections) {
  return file_.CreateFile(kBytesPerSession * maxConnections);
}

void TKRVTableLocksFile::WriteRecord(int32_t session, TKRVRecordID record) const {
  std::array<std::byte, TKRVRecordID::kSize> id;
  record.Write(id.data());
  file_.DirectWriteBuffer(id, ByteOf(kRecordLock + 1, 0) + kRecordSize * session);
}

bool TKRVTableLocksFile::IsLockedElsewhere(size_t firstType, size_t lastType) const {
  const auto types = static_cast<int32_t>(lastType - firstType + 1);
  return file_.AreLockedElsewhere(ByteOf(firstType, 0), types * Sessions());
}

std::vector<int32_t> TKRVTableLocksFile::FindSessionsElsewhere(size_t type) const {
  std::vector<int32_t> sessions = file_.FindLockedElsewhere(ByteOf(type, 0), Sessions());
  for (int32_t& byte : sessions) byte -= ByteOf(type, 0);
  return sessions;
}

// Tests neighbouring types together.
bool TKRVTableLocksFile::IsExcludedElsewhere(TKRVTableLockType type) const {
  for (size_t first = 0; first <= kRecordLock;) {
    size_t end = first;
    while (end <= kRecordLock && Excludes(type, end)) ++end;
    if (end > first && IsLockedElsewhere(first, end - 1)) return true;
    first = end + 1;
  }
  return false;
}

std::vector<int32_t> TKRVTableLocksFile::FindEditorsElsewhere(TKRVRecordID record) const {
  std::vector<int32_t> editors = FindSessionsElsewhere(kRecordLock);
  std::erase_if(editors, [&](int32_t session) {
    std::array<std::byte, TKRVRecordID::kSize> id;
    file_.DirectReadBuffer(id, ByteOf(kRecordLock + 1, 0) + kRecordSize * session);
    return TKRVRecordID::Read(id.data()) != record;
  });
  return editors;
}

// The lock of the whole file is tested first: a session holds it while it takes a write lock. In the other order, a
// lock that is taken between the two tests would be missed.
bool TKRVTableLocksFile::HasWriterElsewhere() const {
  return file_.IsFileLockedOrRequestedElsewhere() || IsLockedElsewhere(kWrite, kWrite);
}

// Locks on several pages can't be tested at once, and may change in between. Then the caller has to
// lock the whole file to be sure.
bool TKRVTableLocksFile::HasReaderOrWriterElsewhere() const {
  return !file_.IsInFirstPage(ByteOf(kWrite + 1, 0)) || file_.IsFileLockedOrRequestedElsewhere(0) ||
         IsLockedElsewhere(static_cast<size_t>(TKRVTableLockType::Read), kWrite);
}

bool TKRVTableLocksFile::IsUnusedElsewhere() const {
  const int32_t end = ByteOf(kWrite + 1, 0);
  return file_.IsInFirstPage(end) && !file_.IsUsedElsewhere(end);
}

}  // namespace krv
