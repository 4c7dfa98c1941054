/*
 * Keeps one tree entry per indexed record: the key comes from the record's indexed columns and the
 * value is the record ID. Changes and searches turn a record buffer into a probe and pass it to
 * Tree, adding the ID where one exact entry is meant. Where the stored key bytes cannot decide a
 * comparison, the records themselves do. Searches by an amount go through a widened range, as
 * amounts that count as equal may be stored with small differences.
 */
#include "btree_record_index.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "index_filler.h"
#include "native_errors.h"

namespace krv {
namespace {

const std::byte* AsBytes(const TKRVRecordID& id, std::byte (&bytes)[TKRVRecordID::kSize]) {
  id.Write(bytes);
  return bytes;
}

}  // namespace

// key_ and end_ take their sizes from keys_, so keys_ has to be initialised before them. Tree
// merely binds a reference to keys_.
TKRVBTreeRecordIndex::TKRVBTreeRecordIndex(const TKRVIndexDef& def, const TKRVFieldDefs& fields,
                                           TKRVBaseRecordManager& records, TKRVPageManager& pages)
    : ID(def.ObjectID),
      IsUnique(def.Unique || def.Primary),
      Tree(pages, keys_, def.RootPageNo),
      keys_(def, fields, records),
      records_(records),
      key_(AllocBytes(keys_.KeySize)),
      end_(AllocBytes(keys_.RecordSize())) {}

bool TKRVBTreeRecordIndex::Create(TKRVSessionID session) {
  Tree.Create(session);
  return records_.RecordCount == 0 || Fill(session);
}

bool TKRVBTreeRecordIndex::Fill(TKRVSessionID session) {
  TKRVBTreeRecordIndex* const self = this;
  return FillIndexes({&self, 1}, records_, session, [] {}) == nullptr;
}

void TKRVBTreeRecordIndex::InsertKey(TKRVSessionID session, const std::byte* record,
                                     TKRVRecordID id) {
  TKRVBTreeProbe probe = ProbeOf(record, ColumnCount());
  probe.ID = &id;
  std::byte value[TKRVRecordID::kSize];
  Tree.Insert(session, probe, AsBytes(id, value));
}

void TKRVBTreeRecordIndex::DeleteKey(TKRVSessionID session, const std::byte* record,
                                     TKRVRecordID id) {
  TKRVBTreeProbe probe = ProbeOf(record, ColumnCount());
  probe.ID = &id;
  if (!Tree.Delete(session, probe))
    throw EKRVException(errors::IndexEntryNotFound,
                        "Index error: cannot delete entry. Entry not found");
}

void TKRVBTreeRecordIndex::UpdateKey(TKRVSessionID session, const std::byte* oldRecord,
                                     const std::byte* newRecord, TKRVRecordID id) {
  if (keys_.CompareRecordBuffers(oldRecord, newRecord, ColumnCount()) == 0) return;
  // Deleting first means that a missing old entry throws before a new one is added.
  DeleteKey(session, oldRecord, id);
  InsertKey(session, newRecord, id);
}

// The probe has no ID, so an equal key of any record is a conflict, the record's own entry
// included. InsertKey does not ask this itself.
bool TKRVBTreeRecordIndex::CanInsertKey(TKRVSessionID session, const std::byte* record) const {
  if (!IsUnique) return true;
  TKRVKeyPath path;
  // Amounts are compared as stored: a copy of a table must accept all records of older versions,
  // with their rounding errors.
  return !Tree.Seek(session, TKRVKeyRelation::Equal, true, ProbeOf(record, ColumnCount()), path);
}

// Less and Greater mean the order of the index, so in a descending column Less stands for larger
// values. Columns behind bound.Columns play no part.
bool TKRVBTreeRecordIndex::IsInside(const std::byte* record, const TKRVIndexBound& bound) const {
  if (bound.Relation == TKRVKeyRelation::Any) return true;
  const int order = CompareKeys(record, bound.Record, bound.Columns);
  switch (bound.Relation) {
    case TKRVKeyRelation::Less:
      return order < 0;
    case TKRVKeyRelation::Greater:
      return order > 0;
    case TKRVKeyRelation::LessOrEqual:
      return order <= 0;
    case TKRVKeyRelation::GreaterOrEqual:
      return order >= 0;
    default:
      return order == 0;
  }
}

bool TKRVBTreeRecordIndex::Seek(TKRVSessionID session, const TKRVIndexBound& bound, bool first,
                                TKRVKeyPath& path) const {
  if (bound.Relation == TKRVKeyRelation::Any)
    return first ? Tree.First(session, path) : Tree.Last(session, path);
  if (!keys_.EndsInAmount(bound.Record, bound.Columns))
    return Tree.Seek(session, bound.Relation, first, ProbeOf(bound.Record, bound.Columns), path);

  using enum TKRVKeyRelation;
  // Both ends share the buffer end_, so each call overwrites what the probe of the call before was
  // made from.
  const auto probeOfEnd = [&](bool isFirst) {
    std::memcpy(end_.get(), bound.Record, keys_.RecordSize());
    keys_.Widen(end_.get(), bound.Columns, isFirst);
    return ProbeOf(end_.get(), bound.Columns);
  };
  if (bound.Relation != Equal) {
    // Amounts equal to the bound lie between two ends. GreaterOrEqual must take them in and Less
    // must leave them out, so both use the first end; Greater and LessOrEqual use the last.
    const bool isFirst = bound.Relation == GreaterOrEqual || bound.Relation == Less;
    return Tree.Seek(session, bound.Relation, first, probeOfEnd(isFirst), path);
  }
  // Equal takes the nearest entry from one end, then checks that it is not beyond the other. With
  // ends 4.9 and 5.1 and stored amounts 4 and 7, the search for the first entry stops at 7; 5.1
  // comes before 7, so order is negative and the result false.
  if (!Tree.Seek(session, first ? GreaterOrEqual : LessOrEqual, first, probeOfEnd(first), path))
    return false;
  const int order = CompareWith(session, probeOfEnd(!first), path);
  return first ? order >= 0 : order <= 0;
}

int TKRVBTreeRecordIndex::CompareWith(TKRVSessionID session, const TKRVBTreeProbe& probe,
                                      const TKRVKeyPath& path) const {
  const TKRVBTreePage leaf = Tree.LeafAt(session, path);
  const auto position = static_cast<size_t>(path.Leaf().Position);
  const int order = keys_.Compare(probe, leaf.KeyAt(position));
  return order == TKRVBTreeKeyRef::kUndecided
             ? keys_.CompareRecords(session, probe, leaf.ValueAt(position))
             : order;
}

bool TKRVBTreeRecordIndex::HasTraces(TKRVSessionID session, const TKRVIndexBound& bound) const {
  if (!keys_.EndsInAmount(bound.Record, bound.Columns)) return false;
  const auto hasTrace = [&](bool first) {
    TKRVKeyPath path;
    return Seek(session, bound, first, path) &&
           CompareWith(session, ProbeOf(bound.Record, bound.Columns), path) != 0;
  };
  // The entries are sorted, so if the first and the last of those that count as equal match the
  // bound exactly, so do all between them. Two searches are enough.
  return hasTrace(true) || hasTrace(false);
}

TKRVIndexBound TKRVBTreeRecordIndex::CutBehindTraces(TKRVSessionID session,
                                                     TKRVIndexBound bound) const {
  using enum TKRVKeyRelation;
  // Behind an amount with traces, the next column starts its order afresh for each stored variant,
  // so it cannot limit one unbroken range. The bound is cut to the shortest such prefix: Less on
  // (5, 3) becomes LessOrEqual on (5), which keeps (5, 1) but also lets in (5, 4).
  for (size_t columns = 1; columns < bound.Columns; ++columns) {
    if (!HasTraces(session, {Equal, bound.Record, columns})) continue;
    bound.Columns = columns;
    if (bound.Relation == Less) bound.Relation = LessOrEqual;
    if (bound.Relation == Greater) bound.Relation = GreaterOrEqual;
  }
  return bound;
}

bool TKRVBTreeRecordIndex::FindPosition(TKRVSessionID session, TKRVRecordID id,
                                        const std::byte* record, TKRVKeyPath& path) const {
  TKRVBTreeProbe probe = ProbeOf(record, ColumnCount());
  probe.ID = &id;
  return Tree.Find(session, probe, path);
}

bool TKRVBTreeRecordIndex::FindNext(TKRVSessionID session, TKRVRecordID id, const std::byte* record,
                                    bool forward, TKRVKeyPath& path) const {
  TKRVBTreeProbe probe = ProbeOf(record, ColumnCount());
  probe.ID = &id;
  return forward ? Tree.FindBehind(session, probe, path) : Tree.FindBefore(session, probe, path);
}

TKRVRecordID TKRVBTreeRecordIndex::RecordAt(TKRVSessionID session, const TKRVKeyPath& path) const {
  const TKRVBTreePage leaf = Tree.LeafAt(session, path);
  const auto position = static_cast<size_t>(path.Leaf().Position);
  // The path may be older than the page, so its position is checked before the value is read.
  if (position >= leaf.Count()) TKRVBTreePage::FailCorrupt();
  return TKRVRecordID::Read(leaf.ValueAt(position));
}

int64_t TKRVBTreeRecordIndex::GetRecNo(TKRVSessionID session, TKRVRecordID id,
                                       const std::byte* record) const {
  TKRVKeyPath path;
  return FindPosition(session, id, record, path) ? Tree.CountBefore(session, path) + 1 : -1;
}

TKRVRecordID TKRVBTreeRecordIndex::SeekRecNo(TKRVSessionID session, int64_t number) const {
  TKRVKeyPath path;
  if (!Tree.SeekNumber(session, number - 1, path))
    throw EKRVException(errors::RecordNumberTooLarge, "Cannot set RecNo greater than RecordCount");
  return RecordAt(session, path);
}

int64_t TKRVBTreeRecordIndex::EstimateKeyCount(TKRVSessionID session, const TKRVIndexBound& low,
                                               const TKRVIndexBound& high,
                                               int64_t recordCount) const {
  TKRVKeyPath path;
  if (!Seek(session, low, true, path)) return 0;
  const double from = path.RelativePosition();
  if (!Seek(session, high, false, path)) return 0;
  // With 1000 records and positions 0.25 and 0.5 this is 250, and 251 after adding one for the
  // entry at the end. The clamp turns a high bound that lies before the low one into 0.
  const auto part = static_cast<double>(recordCount) * (path.RelativePosition() - from);
  return std::clamp<int64_t>(std::llrint(part) + 1, 0, recordCount);
}

// The keys of the root come from all parts of the tree. The first one may mean nothing.
int64_t TKRVBTreeRecordIndex::EstimateCutKeys(TKRVSessionID session) const {
  const TKRVBTreePage root = Tree.Root(session);
  // A single key would leave nothing to sample after the first is skipped, and a division by zero
  // below.
  if (!keys_.MayBeCut() || root.Count() < 2) return 0;
  const OwnedRecord record = AllocBytes(keys_.RecordSize());
  size_t cut = 0;
  for (size_t i = 1; i < root.Count(); ++i) cut += !keys_.ReadKey(root.KeyAt(i), record.get());
  return static_cast<int64_t>(cut * 100 / (root.Count() - 1));
}

}  // namespace krv
