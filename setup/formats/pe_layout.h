// The numbers of the PE format that its reader and its writer share.
#pragma once

#include <cstddef>
#include <cstdint>

namespace dorwin {

enum class ResourceType : uint32_t { Dialog = 5, Strings = 6, Version = 16 };

inline constexpr size_t kNewHeaderPointer = 60;
inline constexpr uint16_t kPe32Magic = 0x10B;
inline constexpr uint32_t kSubfolderBit = 0x80000000;
inline constexpr int kStringsPerBlock = 16;

constexpr size_t AlignedToFour(size_t offset) { return (offset + 3) & ~size_t{3}; }

}  // namespace dorwin
