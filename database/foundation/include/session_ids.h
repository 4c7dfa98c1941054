// The two numbers that a database gives a session when it connects.
#pragma once

#include <cstdint>

namespace krv {

// The unit of a transaction: page changes under one number are seen, committed and rolled back together. In a
// database with a single user, all sessions share one.
enum class TKRVSessionID : int32_t {};
inline constexpr TKRVSessionID kNoSession{-1};      // real ones count from 0
inline constexpr TKRVSessionID kOnlySession{0};     // in memory, or in a file with a single user
inline constexpr TKRVSessionID kSystemSession{-2};  // the engine itself, which commits at once

// The owner of locks on tables and records. Each session has its own number.
enum class TKRVLockID : int32_t {};

// In a file that several processes use, both are the session's slot there.
constexpr int32_t SlotOf(TKRVSessionID session) { return static_cast<int32_t>(session); }
constexpr int32_t SlotOf(TKRVLockID session) { return static_cast<int32_t>(session); }

}  // namespace krv
