// The tables of a new CFF font that give each glyph its name, code and font dictionary, each in its
// shortest format. `sids` are the SIDs or CIDs of the glyphs after .notdef.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "charstring_code.h"

namespace kerjet {

// The predefined charset that starts with `sids`. Not for a CID-keyed font.
std::optional<uint32_t> MatchPredefinedCharset(std::span<const uint16_t> sids);
Bytes EncodeCharset(std::span<const uint16_t> sids);
// `sidByCode` has 0 for unused codes. Glyphs up to the first without a code take their lowest one,
// and all other codes become supplements.
Bytes EncodeEncoding(const std::array<uint16_t, 256>& sidByCode, std::span<const uint16_t> sids);
Bytes EncodeFDSelect(std::span<const uint8_t> dicts);

}  // namespace kerjet
