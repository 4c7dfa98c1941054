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

bool TKRVTableLocksFile::IsLockedElsewhere(size_t type) const {
  return file_.AreLockedElsewhere(ByteOf(type, 0), Sessions());
}

std::vector<int32_t> TKRVTableLocksFile::FindSessionsElsewhere(size_t type) const {
  std::vector<int32_t> sessions = file_.FindLockedElsewhere(ByteOf(type, 0), Sessions());
  for (int32_t& byte : sessions) byte -= ByteOf(type, 0);
  return sessions;
}

// Types beside each other are asked for at once.
bool TKRVTableLocksFile::IsExcludedElsewhere(TKRVTableLockType type) const {
  for (size_t first = 0; first <= kRecordLock;) {
    size_t end = first;
    while (end <= kRecordLock && Excludes(type, end)) ++end;
    const auto count = static_cast<int32_t>(end - first);
    if (count > 0 && file_.AreLockedElsewhere(ByteOf(first, 0), count * Sessions())) return true;
    first = end + 1;
  }
  return false;
}

bool TKRVTableLocksFile::IsRecordLockedElsewhere(TKRVRecordID record) const {
  if (!IsLockedElsewhere(kRecordLock)) return false;
  std::vector<std::byte> ids(TKRVRecordID::kSize * Sessions());
  file_.DirectReadBuffer(ids, ByteOf(kRecordLock + 1, 0));
  for (int32_t session = 0; session < Sessions(); ++session)
    if (TKRVRecordID::Read(&ids[TKRVRecordID::kSize * session]) == record &&
        file_.AreLockedElsewhere(ByteOf(kRecordLock, session), 1))
      return true;
  return false;
}

bool TKRVTableLocksFile::HasWriterElsewhere() const {
  return file_.IsFileLockedOrRequestedElsewhere() || IsLockedElsewhere(kWrite);
}

bool TKRVTableLocksFile::IsUnusedElsewhere() const {
  const int32_t end = ByteOf(kWrite + 1, 0);
  return file_.IsInFirstPage(end) && !file_.IsUsedElsewhere(end);
}

}  // namespace krv
