// One table, made from the rows of control_list.def, tells the few rules below how to treat each
// control.

#include "controls.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "buffers.h"

namespace kvx {
namespace {

// clang-format off
constexpr ControlInfo kControls[] = {
#define ONE(entry, key, label, value, stage, kind) \
  ControlInfo{#key, label, ControlKind::kind, stage, 1, {entry}, {value}}
#define THREE(first, second, third, key, label, a, b, c, stage, kind) \
  ControlInfo{#key, label, ControlKind::kind, stage, 3, {first, second, third}, {a, b, c}}
#define IS(unit, history) .With(ControlUnit::unit, ControlHistory::history),
#include "control_list.def"
};
// clang-format on

constexpr struct {
  Control control;
  int32_t value;
} kGreenDefaults[] = {
#define ONE(...)
#define THREE(...)
#define GREEN(key, value) {Control::key, value},
#include "control_list.def"
};

// Rows are numbered in uint8_t, so kControls can have at most 255 rows: 255 itself must not be a
// real row.
constexpr uint8_t kNobody = 255;
// The row in kControls of each entry's control, or kNobody for an entry that isn't in use.
constexpr auto kRowOfEntry = [] {
  std::array<uint8_t, KEL_CONTROLS> rows{};
  rows.fill(kNobody);
  for (uint8_t row = 0; row < std::size(kControls); ++row) {
    for (int i = 0; i < kControls[row].count; ++i) rows[kControls[row].entries[i]] = row;
  }
  return rows;
}();
// An entry claimed by two controls is counted twice in entries but fills one place in kRowOfEntry,
// so the sum exceeds KEL_CONTROLS by one and the build stops.
static_assert(
    [] {
      size_t entries = 0;
      for (const ControlInfo& info : kControls) entries += info.count;
      return entries + std::ranges::count(kRowOfEntry, kNobody) == KEL_CONTROLS;
    }(),
    "two controls have the same entry");

// Callers calculate in 64 bits first: negating INT32_MIN gives 2147483648, which is cut to
// INT32_MAX here.
constexpr int32_t Saturate(int64_t number) {
  return static_cast<int32_t>(std::clamp<int64_t>(number, std::numeric_limits<int32_t>::min(),
                                                  std::numeric_limits<int32_t>::max()));
}

}  // namespace

std::span<const ControlInfo> AllControls() { return kControls; }

// The value of a Control is the number of an entry, which leads to the row. The entry must be in
// use, as kNobody isn't looked for here.
const ControlInfo& InfoOf(Control control) {
  return kControls[kRowOfEntry[static_cast<size_t>(control)]];
}

const char* ControlTable::GetLabel(size_t entry) {
  const uint8_t row = kRowOfEntry[entry];
  return row == kNobody ? "" : kControls[row].label;
}

int ControlTable::GetStageCode(size_t entry) {
  const uint8_t row = kRowOfEntry[entry];
  return row == kNobody ? kNoStage : kControls[row].stage;
}

ControlHistory ControlTable::GetHistory(size_t entry) {
  const uint8_t row = kRowOfEntry[entry];
  return row == kNobody ? ControlHistory::State : kControls[row].history;
}

// Zeroes the block first, so entries that no control uses hold 0 and an earlier colour index
// doesn't affect the factory settings.
void ControlTable::ResetAll() {
  std::fill_n(block_, KEL_CONTROLS, 0);
  ResetPixMax();  // first: others depend on it
  for (const ControlInfo& info : kControls) Reset(info.Id());
}

// Takes values as commands give them and stores them negated or scaled where the kind asks for it:
// at a PixMax of 65535 the scale is 257, and 5 is stored as 1285.
void ControlTable::Set(Control control, const Triple& values) {
  const ControlInfo& info = InfoOf(control);
  Triple stored = values;
  if (info.kind == ControlKind::Negated) stored[0] = Saturate(-int64_t{values[0]});
  if (info.kind == ControlKind::Scaled) {
    for (int32_t& value : stored) value = Saturate(int64_t{value} * GetScale());
  }
  if (info.kind != ControlKind::Plain) {
    // Compares stored values, and has to do so before SetRaw overwrites them. A set that changes
    // nothing puts kNoStage into Dirty, even over the stage of an earlier set.
    const bool changes =
        !std::equal(stored.begin(), stored.begin() + info.count, GetRaw(control).begin());
    SetDirtyRaw(changes ? info.stage : kNoStage);
  }
  SetRaw(control, stored);
}

// Undoes the conversion of Set. The division cuts toward zero, so a raw 1290 at scale 257 reads as
// 5, and setting that again stores 1285.
Triple ControlTable::Get(Control control) const {
  const ControlInfo& info = InfoOf(control);
  Triple values = GetRaw(control);
  if (info.kind == ControlKind::Negated) values[0] = Saturate(-int64_t{values[0]});
  if (info.kind == ControlKind::Scaled) {
    for (int32_t& value : values) value /= GetScale();
  }
  return values;
}

// Pictures of real numbers have a full scale of 1: their values are kept as they are.
int32_t ControlTable::GetScale() const { return std::max(GetPixMaxRaw() / 255, 1); }

// Cuts each value to a multiple of the scale, which Get and Set carry without loss: at scale 257,
// 32767 becomes 32639.
Triple ControlTable::Storable(Triple values) const {
  for (int32_t& value : values) value -= value % GetScale();
  return values;
}

// Sets PixMax and rescales the Pixel controls so that they keep their share of full scale: 128 of
// 255 becomes 32896 of 65535. PixMax is set even when the early return leaves the other values
// alone.
void ControlTable::FitPixelValues(int32_t full, Fitted fitted) {
  const int32_t old = GetPixMax();
  SetPixMax(full);
  if (old == full || old <= 0 || full <= 0) return;
  const auto scaled = [](Triple values, int32_t from, int32_t to) {
    for (int32_t& value : values) value = ToInt(std::round(double(value) * to / from));
    return values;
  };
  constexpr int32_t kFactoryFull = 255;
  for (const ControlInfo& info : kControls) {
    const Triple values = GetRaw(info.Id());
    if (info.unit != ControlUnit::Pixel || values == kUnsetColor) continue;
    // A value that differs from the factory setting at the old full scale counts as somebody's own
    // and stays.
    if (fitted == Fitted::FactoryValues && values != scaled(info.defaults, kFactoryFull, old))
      continue;
    SetRaw(info.Id(), scaled(values, old, full));
  }
}

void ControlTable::SetRaw(Control control, const Triple& values) {
  const ControlInfo& info = InfoOf(control);
  for (int i = 0; i < info.count; ++i) block_[info.entries[i]] = values[i];
}

// Places beyond the control's count stay 0, so whole Triples can be compared with factory
// settings.
Triple ControlTable::GetRaw(Control control) const {
  const ControlInfo& info = InfoOf(control);
  Triple values{};
  for (int i = 0; i < info.count; ++i) values[i] = block_[info.entries[i]];
  return values;
}

Triple ControlTable::FactorySetting(Control control, int32_t colorIndex) const {
  const ControlInfo& info = InfoOf(control);
  Triple values = info.defaults;
  if (colorIndex == kGreenBacking) {
    for (const auto& [green, value] : kGreenDefaults)
      if (green == control) values = {value};
  }
  const bool isScaled = info.unit == ControlUnit::Pixel || info.kind == ControlKind::Scaled;
  // An unset colour is a marker, not a brightness, and must keep its value to be recognised.
  if (isScaled && values != kUnsetColor) {
    for (int32_t& value : values) value = Saturate(int64_t{value} * GetScale());
  }
  return values;
}

std::array<std::pair<Control, Triple>, 5> ControlTable::StartingValues() const {
  // A longer side of 2048000 gives a size of 2048 and a kernel of 8. Below 1000 the size is 0, and
  // the factory settings are taken instead.
  const int32_t half = GetPixMax() / 2,
                size = std::max(GetReferenceWidth(), GetReferenceHeight()) / 1000;
  const auto kernel = [&](Control control) {
    return size ? Triple{size / 256} : FactorySetting(control, GetColorIndex());
  };
  const Triple grey{half, half, half};
  using enum Control;
  return {{{OuterShrink, kernel(OuterShrink)},
           {InnerShrink, kernel(InnerShrink)},
           {SolidBGColor, Storable(grey)},
           {Reflected, grey},
           {ClassicReflected, grey}}};
}

void ControlTable::Reset(Control control) {
  SetRaw(control, FactorySetting(control, GetColorIndex()));
}

// To be called once the new colour index is in the table, with the former one as argument. A
// control still at its former factory setting gets the new one; any other value stays.
void ControlTable::FollowBacking(int32_t colorIndexBefore) {
  for (const auto& [control, value] : kGreenDefaults)
    if (GetRaw(control) == FactorySetting(control, colorIndexBefore)) Reset(control);
}

}  // namespace kvx
