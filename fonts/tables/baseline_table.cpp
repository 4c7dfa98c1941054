// Offsets have 16 bits and count from the table that holds them; 0 stands for none.
//
//   header       version (4) | horizontal axis | vertical axis
//   axis         tag list | script list
//   tag list     count | tag (4)...
//   script list  count | {tag (4), script}...
//   script       values | ...
//   values       default baseline | count | coordinate...     one for each tag of the tag list
//   coordinate   format, 1 to 3 | value | ...

#include "baseline_table.h"

namespace kerjet {
namespace {

using platform::ByteView;
using Direction = std::optional<int16_t> BaselineCoordinates::*;

constexpr size_t kHorizontalAxisField = 4, kVerticalAxisField = 6;
constexpr size_t kTagSize = 4, kScriptRecordSize = 6;
constexpr uint16_t kLastCoordinateFormat = 3;

ByteView Follow(ByteView table, size_t field) {
  return table.U16(field) ? table.From(table.U16(field)) : ByteView();
}

ByteView FindScript(ByteView list, std::optional<uint32_t> tag) {
  for (size_t i = 0; !list.Empty() && i < list.U16(0); ++i) {
    const size_t record = 2 + kScriptRecordSize * i;
    if (!tag || list.U32(record) == tag) return Follow(list, record + kTagSize);
  }
  return {};
}

void ReadAxis(ByteView axis, std::optional<uint32_t> scriptTag, Direction direction,
              Baselines& baselines) {
  if (axis.Empty()) return;
  const ByteView tags = Follow(axis, 0), script = FindScript(Follow(axis, 2), scriptTag);
  if (tags.Empty() || tags.U16(0) == 0 || script.Empty()) return;
  const ByteView values = Follow(script, 0);
  if (values.U16(2) != tags.U16(0)) throw platform::DamagedData();
  for (size_t i = 0; i < tags.U16(0); ++i) {
    const ByteView coordinate = Follow(values, 4 + 2 * i);
    const uint16_t format = coordinate.U16(0);
    if (format < 1 || format > kLastCoordinateFormat) throw platform::DamagedData();
    baselines[tags.U32(2 + kTagSize * i)].*direction = coordinate.I16(2);
  }
}

}  // namespace

Baselines GetBaselines(ByteView table, std::optional<uint32_t> script) {
  Baselines baselines;
  if (table.Empty()) return baselines;
  // Version 1.1, that of variable fonts, only adds a field at the header's end.
  if (table.U16(0) != 1) throw platform::DamagedData();
  ReadAxis(Follow(table, kHorizontalAxisField), script, &BaselineCoordinates::horizontal,
           baselines);
  ReadAxis(Follow(table, kVerticalAxisField), script, &BaselineCoordinates::vertical, baselines);
  return baselines;
}

std::optional<int16_t> LookupBaseline(const Baselines& baselines, uint32_t tag, bool vertical) {
  const auto found = baselines.find(tag);
  if (found == baselines.end()) return std::nullopt;
  return vertical ? found->second.vertical : found->second.horizontal;
}

}  // namespace kerjet
