// A search may find a separator in a node that is equal to the probe as far as it goes. Then the
// first entry below the child decides: it has the record ID, and the record itself for columns that
// were truncated.
//
// A full page is split before the new entry goes in. Entries that arrive in order leave full pages
// behind; all others halves. A page that is less than half full goes into a neighbour under the
// same parent, if it fits there; an empty one always goes.

#include "btree.h"

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {
namespace {

const std::byte* AsBytes(const int32_t& pageNo) {
  return reinterpret_cast<const std::byte*>(&pageNo);
}

// Detects a cycle in the page links of a damaged tree, by Brent's algorithm.
class RingGuard {
 public:
  void Pass(int32_t pageNo) {
    if (pageNo == remembered_) TKRVBTreePage::FailCorrupt();
    if (++passed_ < next_) return;
    remembered_ = pageNo;
    next_ *= 2;
  }

 private:
  int32_t remembered_ = -1;  // after 1, 2, 4 … pages the last one
  int64_t passed_ = 0, next_ = 1;
};

}  // namespace

void TKRVKeyPath::FailInvalid() {
  throw EKRVException(errors::KeyPathInvalid, "Invalid index key path");
}

void TKRVBTreePage::FailCorrupt() {
  throw EKRVException(errors::IndexPageDamaged,
                      "Invalid index page. Possibly data is corrupted and needs repair");
}

void TKRVBTree::Create(TKRVSessionID session) {
  // With two entries in a page, a few thousand keys in random order are too deep for any path.
  if (3 * (keys_.KeySize + std::max(keys_.ValueSize, TKRVBTreePage::kChildSize)) +
          TKRVBTreePage::kHeaderSize >
      pages_.PageDataSize())
    throw EKRVException(errors::IndexKeyTooLong,
                        "Cannot create index. Its columns are too long for a page");
  TKRVBTreePage root = Add(session, true);
  root.Init(true, true, keys_.ValueSize);
  RootPageNo = root.PageNo();
}

void TKRVBTree::Drop(TKRVSessionID session) {
  Empty(session);
  pages_.RemovePage(session, RootPageNo);
  RootPageNo = -1;
}

void TKRVBTree::Empty(TKRVSessionID session) {
  int32_t budget = pages_.GetPageCount();  // no tree has more pages, however damaged it is
  FreePagesBelow(session, RootPageNo, 1, budget);
  Load(session, RootPageNo).Init(true, true, keys_.ValueSize);
}

void TKRVBTree::FreePagesBelow(TKRVSessionID session, int32_t pageNo, int32_t depth,
                               int32_t& budget) {
  const TKRVBTreePage page = Load(session, pageNo);
  if (page.IsLeaf()) return;
  if (depth == TKRVKeyPath::kMaxLevels) TKRVBTreePage::FailCorrupt();
  for (size_t i = 0; i < page.Count(); ++i) {
    if (--budget <= 0) TKRVBTreePage::FailCorrupt();
    FreePagesBelow(session, page.ChildAt(i), depth + 1, budget);
    pages_.RemovePage(session, page.ChildAt(i));
  }
}

// Looking

// The order of the probe and entry `i`, or in a node the first entry below child `i`.
int TKRVBTree::CompareEntry(TKRVSessionID session, const TKRVBTreePage& page, size_t i,
                            const TKRVBTreeProbe& probe) const {
  if (!page.IsLeaf()) {
    TKRVKeyPath path;
    WalkDown(session, page.ChildAt(i), false, path);
    return CompareEntry(session, LeafAt(session, path), 0, probe);
  }
  int order = keys_.Compare(probe, page.KeyAt(i));
  if (order == TKRVBTreeKeyRef::kUndecided)
    order = keys_.CompareRecords(session, probe, page.ValueAt(i));
  if (order == 0 && probe.ID) {
    const auto byID = *probe.ID <=> TKRVRecordID::Read(page.ValueAt(i));
    return (byID > 0) - (byID < 0);
  }
  return order;
}

// Finds the first entry that comes after the probe or, without `behindEqual`, that doesn't come
// before it. Skips the first separator of a node. The search is quickest next to `expected`.
size_t TKRVBTree::Search(TKRVSessionID session, const TKRVBTreePage& page,
                         const TKRVBTreeProbe& probe, bool behindEqual, size_t expected) const {
  size_t low = page.IsLeaf() ? 0 : 1;
  size_t high = page.Count();
  if (high < low) TKRVBTreePage::FailCorrupt();
  const auto search = [&](auto compare) {
    const auto look = [&](size_t at) {
      int order = compare(page.KeyAt(at));
      if (order == TKRVBTreeKeyRef::kUndecided || (order == 0 && probe.ID))
        order = CompareEntry(session, page, at, probe);
      if (order > 0 || (order == 0 && behindEqual))
        low = at + 1;
      else
        high = at;
    };
    if (expected <= high) {
      if (expected > low) look(expected - 1);
      // Keys that come in order leave small gaps.
      for (size_t step = 0; low < high && low >= expected && step < 4; ++step) look(low);
    }
    while (low < high) look((low + high) / 2);
    return low;
  };
  if (keys_.IsNumeric(probe)) {
    return search([&](const std::byte* key) {
      const int64_t number = keys_.NumberOf(key);
      return (probe.Number > number) - (probe.Number < number);
    });
  }
  return search([&](const std::byte* key) { return keys_.Compare(probe, key); });
}

// Descends to the place where the probe would be, before or behind equal entries; this may be the
// end of a leaf. The search begins at the former position of `path`.
void TKRVBTree::Descend(TKRVSessionID session, const TKRVBTreeProbe& probe, bool behindEqual,
                        TKRVKeyPath& path) const {
  const int32_t knownLevels = path.Count;
  path.Clear();
  for (int32_t pageNo = RootPageNo;;) {
    const TKRVBTreePage page = Load(session, pageNo);
    const bool isKnown = path.Count < knownLevels && path.Levels[path.Count].PageNo == pageNo;
    const size_t last = isKnown ? path.Levels[path.Count].Position : SIZE_MAX - 1;
    if (page.IsLeaf()) {
      path.Push(pageNo, Search(session, page, probe, behindEqual, last), page.Count());
      return;
    }
    // A probe with an ID is equal to one entry at most, and that is the first below its separator.
    const size_t child = Search(session, page, probe, behindEqual || probe.ID, last + 1) - 1;
    path.Push(pageNo, child, page.Count());
    pageNo = page.ChildAt(child);
  }
}

// Appends the way to the first or last entry below a page.
void TKRVBTree::WalkDown(TKRVSessionID session, int32_t pageNo, bool last,
                         TKRVKeyPath& path) const {
  for (;;) {
    const TKRVBTreePage page = Load(session, pageNo);
    const size_t count = page.Count();
    if (count == 0) TKRVBTreePage::FailCorrupt();
    const size_t position = last ? count - 1 : 0;
    path.Push(pageNo, position, count);
    if (page.IsLeaf()) return;
    pageNo = page.ChildAt(position);
  }
}

TKRVBTreePage TKRVBTree::LastLeaf(TKRVSessionID session) const {
  TKRVBTreePage page = Load(session, RootPageNo);
  for (int32_t level = 1; !page.IsLeaf(); ++level) {
    if (page.Count() == 0 || level == TKRVKeyPath::kMaxLevels) TKRVBTreePage::FailCorrupt();
    page = Load(session, page.ChildAt(page.Count() - 1));
  }
  return page;
}

bool TKRVBTree::End(TKRVSessionID session, bool last, TKRVKeyPath& path) const {
  path.Clear();
  if (Load(session, RootPageNo).Count() == 0) return false;
  WalkDown(session, RootPageNo, last, path);
  return true;
}

bool TKRVBTree::First(TKRVSessionID session, TKRVKeyPath& path) const {
  return End(session, false, path);
}
bool TKRVBTree::Last(TKRVSessionID session, TKRVKeyPath& path) const {
  return End(session, true, path);
}

bool TKRVBTree::Step(TKRVSessionID session, bool forward, TKRVKeyPath& path) const {
  int32_t level = path.Count - 1;
  for (;; --level) {
    if (level < 0) return false;
    TKRVKeyPath::Level& at = path.Levels[level];
    if (forward ? at.Position + 1 < at.Count : at.Position > 0) {
      at.Position += forward ? 1 : -1;
      break;
    }
  }
  if (level == path.Count - 1) return true;
  const int32_t from = path.Leaf().PageNo;
  path.Count = level + 1;
  const TKRVKeyPath::Level at = path.Leaf();
  const TKRVBTreePage page = Load(session, at.PageNo);
  if (static_cast<size_t>(at.Position) >= page.Count()) TKRVBTreePage::FailCorrupt();
  WalkDown(session, page.ChildAt(at.Position), !forward, path);
  // In a damaged tree, several nodes may lead to one leaf. This check keeps a walk from meeting it
  // twice.
  const TKRVBTreePage leaf = LeafAt(session, path);
  if ((forward ? leaf.PrevPageNo() : leaf.NextPageNo()) != from) TKRVBTreePage::FailCorrupt();
  return true;
}

bool TKRVBTree::Next(TKRVSessionID session, TKRVKeyPath& path) const {
  return Step(session, true, path);
}
bool TKRVBTree::Prior(TKRVSessionID session, TKRVKeyPath& path) const {
  return Step(session, false, path);
}

bool TKRVBTree::Find(TKRVSessionID session, const TKRVBTreeProbe& probe, TKRVKeyPath& path) const {
  if (!probe.ID) return Seek(session, TKRVKeyRelation::Equal, true, probe, path);
  Descend(session, probe, false, path);
  const TKRVKeyPath::Level at = path.Leaf();
  return at.Position < at.Count &&
         CompareEntry(session, Load(session, at.PageNo), at.Position, probe) == 0;
}

bool TKRVBTree::FindBehind(TKRVSessionID session, const TKRVBTreeProbe& probe,
                           TKRVKeyPath& path) const {
  Descend(session, probe, true, path);
  return path.Leaf().Position < path.Leaf().Count || Next(session, path);
}

bool TKRVBTree::FindBefore(TKRVSessionID session, const TKRVBTreeProbe& probe,
                           TKRVKeyPath& path) const {
  Descend(session, probe, false, path);
  return Prior(session, path);
}

bool TKRVBTree::Seek(TKRVSessionID session, TKRVKeyRelation relation, bool first,
                     const TKRVBTreeProbe& probe, TKRVKeyPath& path) const {
  using enum TKRVKeyRelation;
  if (relation == Any) return End(session, !first, path);

  const auto orderHere = [&] {
    return CompareEntry(session, LeafAt(session, path), path.Leaf().Position, probe);
  };
  const bool isLower = relation == Greater || relation == GreaterOrEqual;
  if (relation == Equal || isLower == first) {
    // The entry is next to the place where the probe would be.
    const bool behindEqual =
        relation == Equal ? !first : relation == Greater || relation == LessOrEqual;
    Descend(session, probe, behindEqual, path);
    if (first) {
      if (path.Leaf().Position == path.Leaf().Count && !Next(session, path)) return false;
    } else if (!Prior(session, path)) {
      return false;
    }
    return relation != Equal || orderHere() == 0;
  }
  // The entry is at an end of the tree, or there is none.
  if (!End(session, !first, path)) return false;
  const int order = orderHere();
  return order == 0 ? relation == LessOrEqual || relation == GreaterOrEqual
                    : (order < 0) == isLower;
}

bool TKRVBTree::Follow(TKRVSessionID session, TKRVKeyPath& path) const {
  int32_t pageNo = RootPageNo;
  for (int32_t level = 0; level < path.Count; ++level) {
    const TKRVBTreePage page = Load(session, pageNo);
    TKRVKeyPath::Level& at = path.Levels[level];
    if (at.Position < 0 || static_cast<size_t>(at.Position) >= page.Count() ||
        page.IsLeaf() != (level == path.Count - 1))
      return false;
    at.PageNo = pageNo;
    at.Count = static_cast<int32_t>(page.Count());
    if (!page.IsLeaf()) pageNo = page.ChildAt(at.Position);
  }
  return path.Count > 0;
}

int64_t TKRVBTree::CountBefore(TKRVSessionID session, const TKRVKeyPath& path) const {
  int64_t count = path.Leaf().Position;
  RingGuard guard;
  for (int32_t pageNo = LeafAt(session, path).PrevPageNo(); pageNo != -1;) {
    const TKRVBTreePage leaf = Load(session, pageNo);
    guard.Pass(pageNo);
    count += static_cast<int64_t>(leaf.Count());
    pageNo = leaf.PrevPageNo();
  }
  return count;
}

bool TKRVBTree::SeekNumber(TKRVSessionID session, int64_t before, TKRVKeyPath& path) const {
  if (before < 0 || !First(session, path)) return false;
  RingGuard guard;
  for (int32_t pageNo = path.Leaf().PageNo; pageNo != -1;) {
    const TKRVBTreePage leaf = Load(session, pageNo);
    guard.Pass(pageNo);
    const auto count = static_cast<int64_t>(leaf.Count());
    if (before < count) {
      path.Clear();
      path.Push(pageNo, before, count);
      return true;
    }
    before -= count;
    pageNo = leaf.NextPageNo();
  }
  return false;
}

// Growing

void TKRVBTree::Insert(TKRVSessionID session, const TKRVBTreeProbe& probe, const std::byte* value) {
  TKRVKeyPath path;
  Descend(session, probe, true, path);
  InsertAt(session, path, path.Count - 1, path.Leaf().Position, probe.Key, value);
}

void TKRVBTree::InsertAt(TKRVSessionID session, TKRVKeyPath& path, int32_t level, size_t position,
                         const std::byte* key, const std::byte* value) {
  if (TKRVBTreePage page = Load(session, path.Levels[level].PageNo); !page.IsFull()) {
    page.InsertAt(position, key, value);
    return;
  }
  if (level == 0) {
    DeepenRoot(session, path);
    level = 1;
  }

  TKRVBTreePage left = Load(session, path.Levels[level].PageNo);
  TKRVBTreePage right = Add(session, left.IsLeaf());
  const int32_t next = left.NextPageNo();
  const size_t count = left.Count();
  const size_t kept = position == count && next == -1 ? count : (count + 1) / 2;
  const size_t from = position < kept ? kept - 1 : kept;
  right.AppendEntriesFrom(left, from);
  left.SetCount(from);
  right.SetPrevPageNo(left.PageNo());
  right.SetNextPageNo(next);
  left.SetNextPageNo(right.PageNo());
  if (next != -1) Load(session, next).SetPrevPageNo(right.PageNo());
  if (position < kept)
    left.InsertAt(position, key, value);
  else
    right.InsertAt(position - kept, key, value);

  const int32_t rightNo = right.PageNo();
  InsertAt(session, path, level - 1, path.Levels[level - 1].Position + 1, right.KeyAt(0),
           AsBytes(rightNo));
}

// Moves all that the root has into a page of its own, which becomes its only child.
void TKRVBTree::DeepenRoot(TKRVSessionID session, TKRVKeyPath& path) {
  TKRVBTreePage root = Load(session, RootPageNo);
  TKRVBTreePage child = Add(session, root.IsLeaf());
  child.AppendEntriesFrom(root, 0);
  root.Init(true, false, keys_.ValueSize);
  const int32_t childNo = child.PageNo();
  root.InsertAt(0, nullptr, AsBytes(childNo));

  path.Push(0, 0, 0);
  for (int32_t i = path.Count - 1; i > 0; --i) path.Levels[i] = path.Levels[i - 1];
  path.Levels[0] = {RootPageNo, 0, 1};
  path.Levels[1].PageNo = childNo;
}

// Shrinking

bool TKRVBTree::Delete(TKRVSessionID session, const TKRVBTreeProbe& probe) {
  if (!Find(session, probe, lastDeleted_)) return false;
  LeafAt(session, lastDeleted_).DeleteAt(lastDeleted_.Leaf().Position);
  Shrink(session, lastDeleted_);
  return true;
}

void TKRVBTree::Shrink(TKRVSessionID session, const TKRVKeyPath& path) {
  for (int32_t level = path.Count - 1; level > 0; --level) {
    TKRVBTreePage page = Load(session, path.Levels[level].PageNo);
    if (!page.IsUnderfull()) return;
    TKRVBTreePage parent = Load(session, path.Levels[level - 1].PageNo);
    const size_t position = path.Levels[level - 1].Position;
    if (page.Count() == 0) {
      Unlink(session, page);
      parent.DeleteAt(position);
      continue;
    }
    if (position > 0) {
      TKRVBTreePage left = Load(session, parent.ChildAt(position - 1));
      if (left.CanTake(page)) {
        Merge(session, left, page, parent, position);
        continue;
      }
    }
    if (position + 1 == parent.Count()) return;
    TKRVBTreePage right = Load(session, parent.ChildAt(position + 1));
    if (!page.CanTake(right)) return;
    Merge(session, page, right, parent, position + 1);
  }
  CollapseRoot(session);
}

void TKRVBTree::Merge(TKRVSessionID session, TKRVBTreePage& left, TKRVBTreePage& right,
                      TKRVBTreePage& parent, size_t rightPosition) {
  // The separator of the two pages becomes that of their entries.
  if (!right.IsLeaf()) right.SetKeyAt(0, parent.KeyAt(rightPosition));
  left.AppendEntriesFrom(right, 0);
  Unlink(session, right);
  parent.DeleteAt(rightPosition);
}

void TKRVBTree::Unlink(TKRVSessionID session, const TKRVBTreePage& page) {
  const int32_t prev = page.PrevPageNo(), next = page.NextPageNo();
  if (prev != -1) Load(session, prev).SetNextPageNo(next);
  if (next != -1) Load(session, next).SetPrevPageNo(prev);
  pages_.RemovePage(session, page.PageNo());
}

void TKRVBTree::CollapseRoot(TKRVSessionID session) {
  TKRVBTreePage root = Load(session, RootPageNo);
  while (!root.IsLeaf() && root.Count() <= 1) {
    if (root.Count() == 0) {
      root.Init(true, true, keys_.ValueSize);
      return;
    }
    const TKRVBTreePage child = Load(session, root.ChildAt(0));
    root.Init(true, child.IsLeaf(), keys_.ValueSize);
    root.AppendEntriesFrom(child, 0);
    pages_.RemovePage(session, child.PageNo());
  }
}

// Checking

void TKRVBTree::CheckOrder(int32_t code, int32_t pageNo, size_t entry, const std::byte* lower,
                           const std::byte* upper) const {
  if (!lower || !upper) return;
  const int order = keys_.Compare(keys_.ProbeFor(lower), upper);
  if (order <= 0 || order == TKRVBTreeKeyRef::kUndecided) return;
  throw EKRVException::CreateFmt(code, "Index integrity violated. PageNo=%d EntryNo=%d", pageNo,
                                 entry);
}

void TKRVBTree::CheckIntegrity(TKRVSessionID session) const {
  LastPages lastOfLevel;
  lastOfLevel.fill(-1);
  CheckPage(session, RootPageNo, nullptr, nullptr, 0, lastOfLevel);
}

// `lower` and `upper`: the separators around the page. `lastOfLevel`: the page that was met last on
// each level.
void TKRVBTree::CheckPage(TKRVSessionID session, int32_t pageNo, const std::byte* lower,
                          const std::byte* upper, int32_t depth, LastPages& lastOfLevel) const {
  const TKRVBTreePage page = Load(session, pageNo);
  if (depth == TKRVKeyPath::kMaxLevels)
    throw EKRVException::CreateFmt(errors::IndexCircularLinks,
                                   "Index integrity violated. Circular links. PageNo=%d EntryNo=%d",
                                   pageNo, 0);
  const int32_t prev = std::exchange(lastOfLevel[depth], pageNo);
  if (page.PrevPageNo() != prev || (prev != -1 && Load(session, prev).NextPageNo() != pageNo))
    throw EKRVException::CreateFmt(
        errors::IndexLeafLink, "Index integrity violated. Invlaid leaf link. PageNo=%d EntryNo=%d",
        pageNo, 0);

  const size_t count = page.Count(), first = page.IsLeaf() ? 0 : 1;
  if (count == 0 && depth > 0) TKRVBTreePage::FailCorrupt();
  for (size_t i = first; i < count; ++i) {
    const std::byte* key = page.KeyAt(i);
    CheckOrder(page.IsLeaf() ? errors::IndexLeafOrder : errors::IndexNodeOrder, pageNo, i,
               i > first ? page.KeyAt(i - 1) : lower, key);
    CheckOrder(errors::IndexUpperBound, pageNo, i, key, upper);
  }
  if (page.IsLeaf()) return;
  for (size_t i = 0; i < count; ++i) {
    CheckPage(session, page.ChildAt(i), i > 0 ? page.KeyAt(i) : lower,
              i + 1 < count ? page.KeyAt(i + 1) : upper, depth + 1, lastOfLevel);
  }
}

}  // namespace krv
