/*
 * Converts records between their stored and memory layouts and draws autoincrement numbers.
 * SetDefs comes first, as it prepares the offsets, byte runs and field lists that the other
 * methods walk. For an insert, ApplyAutoincValues fills the numbers in and notes them in drawn_;
 * then RememberAutoincValues hands them to the session, or TakeBackAutoincValues restores counters
 * and null bits. drawn_ describes one record only, so either must happen before the next record
 * gets its numbers.
 */
#include "field_manager.h"

#include <algorithm>
#include <cstring>

#include "native_errors.h"
#include "record_fields.h"

namespace krv {
namespace {

bool IsSigned(BaseType type) { return IsBetween(BaseType::ShortInt, type, BaseType::LargeInt); }

int64_t ReadNumber(const std::byte* field, const TKRVFieldDef& def) {
  int64_t number = 0;
  std::memcpy(&number, field, def.MemorySize);
  // Moves the field's sign bit to the top and back, which fills the upper bytes with it. A signed
  // 2-byte 0xFFFE has 48 unused bits and becomes -2; unsigned, it stays 65534.
  const int unused = 64 - 8 * def.MemorySize;
  return IsSigned(def.Type) ? number << unused >> unused : number;
}

int64_t MaxNumber(const TKRVFieldDef& def) {
  const int bits = 8 * def.MemorySize - (IsSigned(def.Type) ? 1 : 0);
  return static_cast<int64_t>((uint64_t{1} << bits) - 1);
}

// The values that a counter can draw. A maximum of 0 is ignored if the counter begins above it. A minimum applies to
// counters that count down, unless it is 0, and to cycling ones, if it is between 0 and the maximum.
struct CountingRange {
  // For a counter that counts down, `most` is no limit in Has, but the place where Restart begins.
  int64_t step, least, most;

  explicit CountingRange(const TKRVFieldDef& def)
      : step(def.AutoincIncrement == 0 ? 1 : def.AutoincIncrement),
        least(IsSigned(def.Type) ? -MaxNumber(def) - 1 : 0),
        most(MaxNumber(def)) {
    // Counting up from -10, a maximum of 0 holds and 0 is the last number; counting up from 0, it
    // is ignored.
    if (def.AutoincMaxValue != 0 || def.AutoincInitialValue < (IsUp() ? 0 : 1))
      most = std::min(most, def.AutoincMaxValue);
    const int64_t minimum = def.AutoincMinValue;
    if (IsUp() ? !def.AutoincCycled || minimum <= 0 || minimum > most : minimum == 0) return;
    // Counting down, a plain 0 means no minimum, so a real limit of 0 is given as kMinimumOfZero.
    least = std::max(least, minimum == TKRVFieldDef::kMinimumOfZero ? 0 : minimum);
  }
  bool IsUp() const { return step > 0; }
  bool Has(int64_t value) const { return value >= least && (!IsUp() || value <= most); }
  // Where a cycling counter restarts.
  int64_t Restart(const TKRVFieldDef& def) const {
    // With initial value 0, step 1, minimum 5 and maximum 9, the first try, 1, is already out of
    // range, so the counter draws 5 to 9 and then 5 again.
    if (IsUp()) return def.AutoincMinValue;
    return most < MaxNumber(def) ? most : def.AutoincInitialValue + step;
  }
};

}  // namespace

void TKRVBaseFieldManager::SetDefs(const TKRVFieldDefs& defs) {
  defs.CheckNames("field");
  Defs = defs;
  Defs.CalcOffsets();
  InitAutoincCounters();

  blobFields_.clear();
  countedFields_.clear();
  // The null bitmap leads both layouts. A field extends the last run only if it follows it in
  // both: after a 2-byte bitmap, a 4-byte field at 2 and 2 makes one run of 6 bytes, but a next
  // field at 8 in memory and 6 in the stored record begins another.
  runs_ = {{0, 0, NullBitmapSize(Defs.GetCount())}};
  for (size_t i = 0; i < Defs.GetCount(); ++i) {
    const TKRVFieldDef& def = Defs[i];
    const auto memory = static_cast<size_t>(def.MemoryOffset);
    const auto stored = static_cast<size_t>(def.RecordOffset);
    Run& last = runs_.back();
    if (last.memory + last.size == memory && last.stored + last.size == stored)
      last.size += def.RecordSize;
    else
      runs_.push_back({memory, stored, static_cast<size_t>(def.RecordSize)});
    if (IsBaseBlobType(def.Type)) blobFields_.push_back(i);
    if (IsAdvancedAutoincType(def.Declared)) countedFields_.push_back(i);
  }
}

// A counter holds the last number drawn, not the next: with initial value 0 and step 1, the first
// record gets 1.
void TKRVBaseFieldManager::InitAutoincCounters() {
  AutoincCounters.assign(Defs.GetCount(), 0);
  for (size_t i = 0; i < Defs.GetCount(); ++i)
    if (IsAdvancedAutoincType(Defs[i].Declared)) AutoincCounters[i] = Defs[i].AutoincInitialValue;
}

int64_t TKRVBaseFieldManager::GetNextAutoincValue(size_t field) {
  const TKRVFieldDef& def = Defs[field];
  const CountingRange range(def);
  int64_t next;
  // The overflow is tested first, because a sum that wrapped around could seem to be in range. On
  // failure the counter keeps its value.
  if (__builtin_add_overflow(AutoincCounters[field], range.step, &next) || !range.Has(next)) {
    if (!def.AutoincCycled)
      throw EKRVException::CreateFmt(errors::AutoincExhausted,
                                     "Autoinc %s value exceeded for field '%s'",
                                     range.IsUp() ? "max" : "min", def.Name);
    next = range.Restart(def);
  }
  return AutoincCounters[field] = next;
}

bool TKRVBaseFieldManager::IsAhead(size_t field, int64_t value) const {
  const int64_t counter = AutoincCounters[field];
  return CountingRange(Defs[field]).IsUp() ? value > counter : value < counter;
}

bool TKRVBaseFieldManager::CountOn(size_t field, int64_t value) {
  // A value outside the range is another site's: this counter never gives it out.
  if (!IsAhead(field, value) || !CountingRange(Defs[field]).Has(value)) return false;
  AutoincCounters[field] = value;
  return true;
}

void TKRVBaseFieldManager::ContinueCounter(size_t field, const TKRVBaseFieldManager& source,
                                           size_t sourceField) {
  const TKRVFieldDef &from = source.Defs[sourceField], &to = Defs[field];
  if (!IsAdvancedAutoincType(from.Declared) || !IsAdvancedAutoincType(to.Declared)) return;
  const int64_t last = source.AutoincCounters[sourceField];
  const CountingRange before(from), now(to);
  // A cycling counter may have restarted, and stand before values that it has drawn; others are past them.
  if (from.AutoincCycled && to.AutoincCycled && before.IsUp() == now.IsUp() && now.Has(last)) {
    // Unlike CountOn, this may also move the counter back: a source that restarted and stands at 3
    // replaces 90.
    AutoincCounters[field] = last;
  } else {
    CountOn(field, last);
  }
}

// Doesn't look at what the record already holds, so it belongs before the user's values are set.
void TKRVBaseFieldManager::ApplyDefaults(std::byte* record) const {
  for (size_t i = 0; i < Defs.GetCount(); ++i)
    if (!Defs[i].DefaultValue.IsNull() && !IsBaseBlobType(Defs[i].Type))
      StoreField(record, i, Defs[i], Defs[i].DefaultValue);
}

void TKRVBaseFieldManager::ApplyAutoincValues(std::byte* record,
                                              const std::function<bool(size_t field)>& isTaken) {
  drawn_.clear();
  for (const size_t i : countedFields_) {
    const TKRVFieldDef& def = Defs[i];
    std::byte* const field = record + def.MemoryOffset;
    const bool isNull = IsBitSet(i, record);
    // Noted before anything changes, so that TakeBackAutoincValues can also undo a draw that
    // throws halfway.
    drawn_.push_back({.field = i, .before = AutoincCounters[i], .wasNull = isNull});
    if (isNull) {
      if (std::ranges::find(KeptNulls, i) != KeptNulls.end()) continue;
      SetBitValue(false, i, record);
      // The number must be in the record before isTaken is asked, as the caller looks for a key
      // with the record's value. From counter 4, with 5 and 6 taken, this ends at 7.
      do {
        const int64_t value = GetNextAutoincValue(i);
        std::memcpy(field, &value, def.MemorySize);
      } while (isTaken(i));
      drawn_.back().value = AutoincCounters[i];
    } else if (const int64_t value = ReadNumber(field, def); IsAhead(i, value)) {
      // The user's own number is remembered for the session even if CountOn refuses it: with
      // counter 10 and maximum 100, 500 is noted and the counter stays at 10.
      drawn_.back().value = value;
      CountOn(i, value);
    }
  }
}

void TKRVBaseFieldManager::RememberAutoincValues(TKRVBaseSession& session) {
  for (const Drawn& drawn : drawn_)
    if (drawn.value) session.SequenceValues[Defs[drawn.field].ObjectID] = *drawn.value;
}

// True when a number had been drawn for a null field, which tells PostRecord that another try can
// draw a different one.
bool TKRVBaseFieldManager::TakeBackAutoincValues(std::byte* record) {
  bool hasDrawn = false;
  for (const Drawn& drawn : drawn_) {
    AutoincCounters[drawn.field] = drawn.before;
    SetBitValue(drawn.wasNull, drawn.field, record);
    hasDrawn |= drawn.wasNull && drawn.value;
  }
  // Without this, a second call would set counters back that have been repaired since the first.
  drawn_.clear();
  return hasDrawn;
}

// Counts only values that differ from `before`, or were null there. BringCountersIntoRange passes
// a record of nulls, so that each number in the table counts.
void TKRVBaseFieldManager::CountChangedValues(const std::byte* before, const std::byte* record) {
  for (const size_t i : countedFields_) {
    if (IsBitSet(i, record)) continue;
    const TKRVFieldDef& def = Defs[i];
    const int64_t value = ReadNumber(record + def.MemoryOffset, def);
    if (IsBitSet(i, before) || value != ReadNumber(before + def.MemoryOffset, def))
      CountOn(i, value);
  }
}

int64_t TKRVBaseFieldManager::GetLastAutoincValue(const TKRVBaseSession& session,
                                                  size_t field) const {
  const auto found = session.SequenceValues.find(Defs[field].ObjectID);
  if (found != session.SequenceValues.end()) return found->second;
  throw EKRVException::CreateFmt(
      errors::AutoincFieldUnknown,
      "This session has added no record with an AUTOINC number for field '%s'", Defs[field].Name);
}

void TKRVBaseFieldManager::RecordToBuffer(const std::byte* stored, std::byte* record) const {
  for (const Run& run : runs_) std::memcpy(record + run.memory, stored + run.stored, run.size);
  for (const size_t i : blobFields_) {
    const TKRVFieldDef& def = Defs[i];
    // A BLOB field is larger in memory than stored. The rest is cleared, or it would keep bytes of
    // the record that was in the buffer before.
    std::memset(record + def.MemoryOffset + def.RecordSize, 0, def.MemorySize - def.RecordSize);
  }
}

void TKRVBaseFieldManager::BufferToRecord(const std::byte* record, std::byte* stored) const {
  for (const Run& run : runs_) std::memcpy(stored + run.stored, record + run.memory, run.size);
}

// Compares just what is stored, so the memory-only part of a BLOB field makes no difference. The
// bytes of null fields do count.
bool TKRVBaseFieldManager::RecordBuffersEqual(const std::byte* a, const std::byte* b) const {
  return std::ranges::all_of(runs_, [&](const Run& run) {
    return std::memcmp(a + run.memory, b + run.memory, run.size) == 0;
  });
}

}  // namespace krv
