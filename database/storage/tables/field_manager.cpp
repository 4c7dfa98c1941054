#include "field_manager.h"

#include <algorithm>
#include <cstring>

#include "record_fields.h"

namespace krv {
namespace {

bool IsSigned(BaseType type) { return IsBetween(BaseType::ShortInt, type, BaseType::LargeInt); }

int64_t ReadNumber(const std::byte* field, const TKRVFieldDef& def) {
  int64_t number = 0;
  std::memcpy(&number, field, def.MemorySize);
  const int unused = 64 - 8 * def.MemorySize;
  return IsSigned(def.Type) ? number << unused >> unused : number;
}

int64_t MaxNumber(const TKRVFieldDef& def) {
  const int bits = 8 * def.MemorySize - (IsSigned(def.Type) ? 1 : 0);
  return static_cast<int64_t>((uint64_t{1} << bits) - 1);
}

}  // namespace

void TKRVBaseFieldManager::SetDefs(const TKRVFieldDefs& defs) {
  defs.CheckNames();
  Defs = defs;
  Defs.CalcOffsets();
  InitAutoincCounters();

  blobFields_.clear();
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
  }
}

void TKRVBaseFieldManager::InitAutoincCounters() {
  AutoincCounters.assign(Defs.GetCount(), 0);
  for (size_t i = 0; i < Defs.GetCount(); ++i)
    if (IsAdvancedAutoincType(Defs[i].Declared)) AutoincCounters[i] = Defs[i].AutoincInitialValue;
}

int64_t TKRVBaseFieldManager::GetNextAutoincValue(size_t field) {
  const TKRVFieldDef& def = Defs[field];
  int64_t& counter = AutoincCounters[field];
  const int64_t most =
      def.AutoincMaxValue == 0 ? MaxNumber(def) : std::min(def.AutoincMaxValue, MaxNumber(def));
  int64_t next;
  const int64_t step = def.AutoincIncrement == 0 ? 1 : def.AutoincIncrement;
  if (__builtin_add_overflow(counter, step, &next) || next > most) {
    if (!def.AutoincCycled)
      throw EKRVException::CreateFmt(errors::AutoincExhausted,
                                     "Autoinc max value exceeded for field '%s'", def.Name);
    next = def.AutoincMinValue;
  }
  return counter = next;
}

void TKRVBaseFieldManager::ApplyDefaults(std::byte* record) const {
  for (size_t i = 0; i < Defs.GetCount(); ++i)
    if (!Defs[i].DefaultValue.IsNull() && !IsBaseBlobType(Defs[i].Type))
      StoreField(record, i, Defs[i], Defs[i].DefaultValue);
}

void TKRVBaseFieldManager::ApplyAutoincValues(TKRVBaseSession& session, std::byte* record) {
  for (size_t i = 0; i < Defs.GetCount(); ++i) {
    const TKRVFieldDef& def = Defs[i];
    if (!IsAdvancedAutoincType(def.Declared)) continue;
    std::byte* const field = record + def.MemoryOffset;
    if (IsBitSet(i, record)) {
      const int64_t value = GetNextAutoincValue(i);
      std::memcpy(field, &value, def.MemorySize);
      SetBitValue(false, i, record);
    } else {
      const int64_t value = ReadNumber(field, def);
      if (value <= AutoincCounters[i]) continue;
      AutoincCounters[i] = value;
    }
    session.SequenceValues[def.ObjectID] = AutoincCounters[i];
  }
}

int64_t TKRVBaseFieldManager::GetLastAutoincValue(const TKRVBaseSession& session,
                                                  size_t field) const {
  const auto found = session.SequenceValues.find(Defs[field].ObjectID);
  if (found != session.SequenceValues.end()) return found->second;
  throw EKRVException::CreateFmt(
      errors::AutoincFieldUnknown,
      "No SequenceLastValue in session for sequence '%s'. Call GetNextVal first", Defs[field].Name);
}

void TKRVBaseFieldManager::RecordToBuffer(const std::byte* stored, std::byte* record) const {
  for (const Run& run : runs_) std::memcpy(record + run.memory, stored + run.stored, run.size);
  for (const size_t i : blobFields_) {
    const TKRVFieldDef& def = Defs[i];
    std::memset(record + def.MemoryOffset + def.RecordSize, 0, def.MemorySize - def.RecordSize);
  }
}

void TKRVBaseFieldManager::BufferToRecord(const std::byte* record, std::byte* stored) const {
  for (const Run& run : runs_) std::memcpy(stored + run.stored, record + run.memory, run.size);
}

bool TKRVBaseFieldManager::RecordBuffersEqual(const std::byte* a, const std::byte* b) const {
  return std::ranges::all_of(runs_, [&](const Run& run) {
    return std::memcmp(a + run.memory, b + run.memory, run.size) == 0;
  });
}

}  // namespace krv
