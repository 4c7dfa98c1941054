// The strings, encodings and charsets that the CFF format predefines. A string id (SID) below
// kStandardStringCount names a standard string; Type 1 fonts use the same two encodings.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace kerjet {

inline constexpr uint16_t kStandardStringCount = 391;

// Values of a Top DICT's Encoding and charset entries that are no offsets.
inline constexpr uint32_t kStandardEncodingID = 0;
inline constexpr uint32_t kExpertEncodingID = 1;
inline constexpr uint32_t kPredefinedEncodingCount = 2;
inline constexpr uint32_t kISOCharsetID = 0;
inline constexpr uint32_t kPredefinedCharsetCount = 3;  // ISO, expert, expert subset

// The text is followed by a NUL. Empty for an SID that isn't standard.
std::string_view StandardString(uint32_t sid);
std::optional<uint16_t> FindStandardString(std::string_view text);

// The SID of each code, 0 where there is none. `id` is below kPredefinedEncodingCount.
std::span<const uint16_t, 256> PredefinedEncoding(uint32_t id);

// The SIDs of the glyphs after .notdef. `id` is below kPredefinedCharsetCount.
std::span<const uint16_t> PredefinedCharset(uint32_t id);

// StandardEncoding: 0 and ".notdef" for an unused code, 0 and null for a code above 255.
uint16_t CffStandardEncodingSID(uint32_t code);
const char* CffStandardEncodingName(uint32_t code);

}  // namespace kerjet
