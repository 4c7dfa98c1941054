// Locks on tables, and which of them go together: between the sessions of a process, and between
// processes that have one file open.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "krv_exception.h"

namespace krv {

// Table locks, by what their holder does with the table. The values are stored in the file.
enum class TKRVTableLockType : uint8_t {
  Open = 0,
  Read = 1,         // keeps others from writing
  Edit = 2,         // of records, which are locked one by one
  Transaction = 3,  // with changes that aren't committed
  Write = 4,
  Exclusive = 6,
};

// The number of lock types, and that of record locks among them.
inline constexpr size_t kTableLockTypes = 7;
inline constexpr size_t kRecordLock = 5;

// For each requested type, the types that others must not have, as bits.
inline constexpr std::array<uint8_t, kTableLockTypes> kExcludedLocks = [] {
  using Type = TKRVTableLockType;
  std::array<uint8_t, kTableLockTypes> table = {};
  const auto exclude = [&](Type requested, std::initializer_list<Type> held) {
    for (const Type type : held)
      table[static_cast<size_t>(requested)] |= uint8_t{1} << static_cast<size_t>(type);
  };
  exclude(Type::Read, {Type::Write});
  exclude(Type::Edit, {Type::Transaction});
  exclude(Type::Transaction, {Type::Transaction, Type::Write});  // editing may go on
  exclude(Type::Write, {Type::Read, Type::Transaction, Type::Write});
  for (uint8_t& excluded : table) excluded |= uint8_t{1} << static_cast<size_t>(Type::Exclusive);
  table[static_cast<size_t>(Type::Exclusive)] = (1 << kTableLockTypes) - 1;
  return table;
}();

constexpr bool Excludes(TKRVTableLockType requested, size_t held) {
  return kExcludedLocks[static_cast<size_t>(requested)] >> held & 1;
}

enum class TKRVLockAnswer : uint8_t {
  Locked,
  Busy,     // until others release theirs
  Refused,  // the session itself has a lock that doesn't go with this one
};

// Thrown when another user's lock keeps a table from being opened now. Retry without holding any
// lock, so that the other user can finish.
class TKRVTableInUse : public EKRVException {
 public:
  explicit TKRVTableInUse(const EKRVException& failure) : EKRVException(failure) {}
};

// Thrown on a deadlock of sessions that have a table open and want exclusive use of it. When this one closes it,
// another one can go on.
class TKRVTableWantedByOthers : public EKRVException {
 public:
  explicit TKRVTableWantedByOthers(const EKRVException& failure) : EKRVException(failure) {}
};

}  // namespace krv
