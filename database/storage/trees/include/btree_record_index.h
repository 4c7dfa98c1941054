// One index of a table: its records in the order of some columns.
#pragma once

#include <cstddef>
#include <cstdint>

#include "btree.h"
#include "btree_keys.h"
#include "index_definitions.h"

namespace krv {

// One end of a range of an index: entries with this relation to the first columns of a record.
struct TKRVIndexBound {
  TKRVKeyRelation Relation = TKRVKeyRelation::Any;
  const std::byte* Record = nullptr;
  size_t Columns = 0;
};

// The position of a cursor in its index, so that the next step needn't search for it. Valid only for one version of
// the table.
class TKRVIndexPositionCache {
 public:
  int32_t IndexID = -1;
  int64_t Version = -1;
  TKRVRecordID RecordID;
  TKRVKeyPath Path;

  bool IsAt(int32_t index, int64_t version, TKRVRecordID id) const {
    return IndexID == index && Version == version && RecordID == id;
  }
};

class TKRVBTreeRecordIndex {
 public:
  TKRVBTreeRecordIndex(const TKRVIndexDef& def, const TKRVFieldDefs& fields,
                       TKRVBaseRecordManager& records, TKRVPageManager& pages);

  const int32_t ID;
  const bool IsUnique;  // or primary
  TKRVBTree Tree;
  size_t ColumnCount() const { return keys_.ColumnCount; }

  // Makes the tree and fills it with the records there are. False when a unique index finds records
  // with the same key: such an index must not stay.
  bool Create(TKRVSessionID session);
  bool Fill(TKRVSessionID session);  // the same for a tree that exists, and is empty

  // A record is stored before its key goes in, and is still as it was when its key goes out.
  // IndexEntryNotFound when the tree lacks the old key.
  void InsertKey(TKRVSessionID session, const std::byte* record, TKRVRecordID id);
  void DeleteKey(TKRVSessionID session, const std::byte* record, TKRVRecordID id);
  void UpdateKey(TKRVSessionID session, const std::byte* oldRecord, const std::byte* newRecord,
                 TKRVRecordID id);

  // Whether a unique index has no such key yet; always true for other indexes.
  bool CanInsertKey(TKRVSessionID session, const std::byte* record) const;

  // The order of two records.
  int CompareKeys(const std::byte* a, const std::byte* b, size_t columns) const {
    return keys_.CompareValues(a, b, columns);
  }
  bool IsInside(const std::byte* record, const TKRVIndexBound& bound) const;

  // Whether a bound admits one record at most. A unique index of older versions may hold an amount twice, with
  // different rounding errors.
  bool IsSingle(const TKRVIndexBound& bound) const {
    return IsUnique && bound.Relation == TKRVKeyRelation::Equal && bound.Columns == ColumnCount() &&
           !keys_.EndsInAmount(bound.Record, bound.Columns);
  }
  // Whether records inside a bound that ends with an equal amount have it with rounding errors. These records aren't
  // in the order of the columns that follow.
  bool HasTraces(TKRVSessionID session, const TKRVIndexBound& bound) const;
  // The nearest bound behind which all records inside the given one lie: without the columns that follow such an
  // amount. It also admits others.
  TKRVIndexBound CutBehindTraces(TKRVSessionID session, TKRVIndexBound bound) const;

  // The first or last entry inside a bound.
  bool Seek(TKRVSessionID session, const TKRVIndexBound& bound, bool first,
            TKRVKeyPath& path) const;
  bool FindPosition(TKRVSessionID session, TKRVRecordID id, const std::byte* record,
                    TKRVKeyPath& path) const;
  // The next or prior entry, from the position where this one is or would be.
  bool FindNext(TKRVSessionID session, TKRVRecordID id, const std::byte* record, bool forward,
                TKRVKeyPath& path) const;
  const TKRVRecordKeyRef& Keys() const { return keys_; }
  TKRVRecordID RecordAt(TKRVSessionID session, const TKRVKeyPath& path) const;

  // Calls `visit` with each leaf that has entries between the bounds, the first of these and the
  // one behind the last.
  void ForEachLeaf(TKRVSessionID session, const TKRVIndexBound& low, const TKRVIndexBound& high,
                   auto visit) const {
    TKRVKeyPath path, last;
    if (!Seek(session, low, true, path)) return;
    if (IsSingle(low)) {
      last = path;
    } else if (!Seek(session, high, false, last) || last < path) {
      return;
    }
    do {
      TKRVKeyPath::Level& at = path.Leaf();
      const int32_t end = at.PageNo == last.Leaf().PageNo ? last.Leaf().Position + 1 : at.Count;
      const TKRVBTreePage leaf = Tree.LeafAt(session, path);
      if (static_cast<size_t>(end) > leaf.Count() || end <= at.Position) {
        TKRVBTreePage::FailCorrupt();
      }
      visit(leaf, static_cast<size_t>(at.Position), static_cast<size_t>(end));
      at.Position = end - 1;
    } while (path < last && Tree.Next(session, path));
  }

  // Places in the order of the index, from 1.
  int64_t GetRecNo(TKRVSessionID session, TKRVRecordID id, const std::byte* record) const;  // or -1
  TKRVRecordID SeekRecNo(TKRVSessionID session,
                         int64_t number) const;  // RecordNumberTooLarge beyond the last one

  int64_t EstimateKeyCount(TKRVSessionID session, const TKRVIndexBound& low,
                           const TKRVIndexBound& high, int64_t recordCount) const;
  // How many of 100 keys lack the end of a field, so that the record has to be read.
  int64_t EstimateCutKeys(TKRVSessionID session) const;

 private:
  int CompareWith(TKRVSessionID session, const TKRVBTreeProbe& probe,
                  const TKRVKeyPath& path) const;
  TKRVBTreeProbe ProbeOf(const std::byte* record, size_t columns) const {
    return keys_.MakeProbe(record, key_.get(), columns);
  }

  TKRVRecordKeyRef keys_;
  TKRVBaseRecordManager& records_;
  OwnedRecord key_;  // of the last probe
  OwnedRecord end_;  // of the amounts that Seek looks for
};

}  // namespace krv
