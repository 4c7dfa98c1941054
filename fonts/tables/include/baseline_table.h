// The 'BASE' table: where a script's baselines lie, in font units.
#pragma once

#include <cstdint>
#include <optional>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

struct BaselineCoordinates {
  std::optional<int16_t> horizontal;  // the y in horizontal text, upward
  std::optional<int16_t> vertical;    // the x in vertical text
};
using Baselines = Map<uint32_t, BaselineCoordinates>;  // by tag

// The baselines of the script with this tag; without a tag, of the first script. Empty when the
// table is empty or lacks the script. Throws DamagedData.
Baselines GetBaselines(platform::ByteView table, std::optional<uint32_t> script);

std::optional<int16_t> LookupBaseline(const Baselines& baselines, uint32_t tag, bool vertical);

}  // namespace kerjet
