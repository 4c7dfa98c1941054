// The two names that a database gives a session when it connects.
#pragma once

#include <cstdint>

namespace krv {

// Whose changes of pages are seen, committed and rolled back together: those of one session, or of all that a
// single user has.
enum class TKRVSessionID : int32_t {};
inline constexpr TKRVSessionID kNoSession{-1};      // real ones count from 0
inline constexpr TKRVSessionID kOnlySession{0};     // in memory, or in a file with a single user
inline constexpr TKRVSessionID kSystemSession{-2};  // the engine itself, which commits at once

// Who holds a lock of a table or of a record, or waits for one: each session has its own.
enum class TKRVLockID : int32_t {};

// In a file that several processes use, both are the session's slot there.
constexpr int32_t SlotOf(TKRVSessionID session) { return static_cast<int32_t>(session); }
constexpr int32_t SlotOf(TKRVLockID session) { return static_cast<int32_t>(session); }

}  // namespace krv
