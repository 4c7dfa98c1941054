// Index-only scans: where an index has all the fields that are needed, its keys stand in for the
// records, and no page of records is read.

#include <algorithm>
#include <cstring>

#include "table_data.h"
#include "table_scan.h"

namespace krv {

// An index that ignores case may hold a text as it was written before a change of its case.
bool TKRVScan::Covers(const TKRVIndexDef& def) const {
  if (!def.IsFor(Session()) || std::ranges::any_of(def.Columns, &TKRVIndexColumn::CaseInsensitive))
    return false;
  return std::ranges::all_of(cursor_.Needed->Fields, [&](size_t field) {
    return std::ranges::any_of(def.Columns, [&](const TKRVIndexColumn& column) {
      return EqualIgnoringCase(column.Name, table_.Fields.Defs[field].Name);
    });
  });
}

// Leaves each key once. False unless the ranges are one, or keys of one index: others may overlap.
bool TKRVScan::SortKeyRanges() {
  const TKRVBTreeRecordIndex* const index = ranges_[0].Index;
  const size_t columns = ranges_[0].Low.Columns;
  if (ranges_.size() == 1) return true;
  const bool areKeys = std::ranges::all_of(ranges_, [&](const AccessPath& range) {
    return range.Index == index && range.Low.Relation == TKRVKeyRelation::Equal &&
           range.High.Relation == TKRVKeyRelation::Equal && range.Low.Columns == columns;
  });
  if (!areKeys) return false;
  const auto compare = [&](const AccessPath& a, const AccessPath& b) {
    return index->CompareKeys(a.Low.Record, b.Low.Record, columns);
  };
  const auto isBefore = [&](const auto& a, const auto& b) { return compare(a, b) < 0; };
  if (!std::ranges::is_sorted(ranges_, isBefore)) std::ranges::sort(ranges_, isBefore);
  const auto repeats = std::ranges::unique(
      ranges_, [&](const auto& a, const auto& b) { return compare(a, b) == 0; });
  ranges_.erase(repeats.begin(), repeats.end());
  return true;
}

// Where the filter asks for just a range of an index that has all needed fields, no way is shorter,
// and nothing has to be estimated.
bool TKRVScan::PlanExactKeys() {
  if (comparisons_.empty() || cursor_.filter_ || !cursor_.sqlFilter_->IsAllListed()) return false;
  for (const TKRVIndexDef& def : table_.Indexes->Defs) {
    if (!Covers(def)) continue;
    AccessPath range = FindIndexRange(table_, def, comparisons_);
    if (!range.Index || range.Fulfilled < comparisons_.size()) continue;
    ranges_.push_back(std::move(range));
    return true;
  }
  return false;
}

bool TKRVScan::ChooseKeys() {
  readsKeys_ = isInKeyRange_ = false;
  keyRange_ = 0;
  const TKRVIndexDefs& indexes = table_.Indexes->Defs;
  const auto covers = [this](const TKRVIndexDef& def) { return Covers(def); };
  const bool isKnown = choice_.IndexID >= 0 && choice_.MayReadKeys &&
                       choice_.Epoch == table_.Epoch() && choice_.Needed == cursor_.Needed->Fields;
  if (cursor_.IsIndexSelected() || (!isKnown && std::ranges::none_of(indexes, covers)))
    return false;
  Plan(true);
  isPlanFresh_ = true;
  if (isKnown && isRepeated_) return readsKeys_ = choice_.ReadsKeys;
  readsKeys_ =
      !ranges_.empty() && Covers(*indexes.FindByObjectID(ranges_[0].Index->ID)) && SortKeyRanges();
  if (!readsKeys_ && !isRepeated_ && ChooseCheaperKeys()) NoteChoice(true);
  choice_.ReadsKeys = readsKeys_;
  choice_.Needed = cursor_.Needed->Fields;
  return readsKeys_;
}

// Where no range leads to the keys, an index may still be read quicker than the records.
bool TKRVScan::ChooseCheaperKeys() {
  constexpr int64_t kKeysPerRecord = 3;  // are read in the time of one record of the storage
  for (const TKRVIndexDef& def : table_.Indexes->Defs) {
    if (!Covers(def)) continue;
    AccessPath range = FindIndexRange(table_, def, comparisons_);
    const int64_t cost = EstimateRecords(Session(), table_, range) / kKeysPerRecord;
    if (cost >= cost_) continue;
    cost_ = cost;
    range.Index = &table_.Indexes->GetIndex(def.ObjectID);
    ranges_.clear();
    ranges_.push_back(std::move(range));
    readsKeys_ = true;
  }
  return readsKeys_;
}

size_t TKRVScan::ReadKeys(std::byte* records, size_t count) {
  if (!IsPlanned()) throw EKRVException(errors::IndexMissing, "Index not found");
  BindTo(record_.get());
  size_t found = 0;
  while (found < count && keyRange_ < ranges_.size()) {
    found += ReadKeysOf(ranges_[keyRange_], records + found * cursor_.RecordSize(), count - found);
    if (!isInKeyRange_) ++keyRange_;
  }
  return found;
}

// Goes on behind the last entry that it gave, wherever changes of the table have moved that.
size_t TKRVScan::ReadKeysOf(const AccessPath& range, std::byte* records, size_t count) {
  const TKRVBTreeRecordIndex& index = *range.Index;
  std::byte* const record = record_.get();
  TKRVKeyPath path;
  bool hasEntry =
      std::exchange(isInKeyRange_, false)
          ? index.FindNext(Session(), TKRVRecordID::Read(record + size_), record, true, path)
          : index.Seek(Session(), range.Low, true, path);
  size_t found = 0;
  for (; hasEntry; hasEntry = index.Tree.Next(Session(), path)) {
    const TKRVBTreePage leaf = index.Tree.LeafAt(Session(), path);
    const std::byte* known = nullptr;  // a key in this leaf that `record` holds whole
    bool passes = false;
    const auto first = static_cast<size_t>(path.Leaf().Position);
    // Where many keys will be read, the last one may tell that all are in the range.
    constexpr size_t kMany = 16;
    const bool areAllInside = count - found > kMany && first + kMany < leaf.Count() &&
                              index.Keys().ReadKey(leaf.KeyAt(leaf.Count() - 1), record) &&
                              index.IsInside(record, range.High);
    for (size_t i = first; i < leaf.Count(); ++i) {
      const std::byte* const key = leaf.KeyAt(i);
      const TKRVRecordID id = TKRVRecordID::Read(leaf.ValueAt(i));
      if (known && std::memcmp(key, known, index.Keys().KeySize) == 0) {
        if (cursor_.Needed->SkipsRepeats) continue;
      } else {
        ++looked_;
        known = index.Keys().ReadKey(key, record) ? key : nullptr;
        if (!known && !Read(id))
          throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
        if (!areAllInside && !index.IsInside(record, range.High)) return found;
        passes = Passes(record);
      }
      if (!passes) continue;
      id.Write(record + size_);
      std::memcpy(records + found * cursor_.RecordSize(), record, cursor_.FullRecordSize());
      if (++found < count) continue;
      isInKeyRange_ = !range.IsSingle();
      return found;
    }
    path.Leaf().Position = path.Leaf().Count - 1;
  }
  return found;
}

}  // namespace krv
