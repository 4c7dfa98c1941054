/*
 * Keeps a list of pages in a B-tree, with the page number as key and a 16-bit usage as value.
 * TakeRoom and AddUsage raise a page's usage, and RemoveUsage lowers it and drops the entry when
 * nothing is left. The state of the search for free room is kept by the page manager under the
 * tree's root page number, so it carries over between calls. The record variant reads usage as a
 * count of records to convert between record numbers and pages.
 */
#include "btree_page_index.h"

#include <algorithm>
#include <utility>

#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

// The probe points at the caller's number, hence the reference: that variable has to outlive the
// probe.
TKRVBTreeProbe ProbeOf(const int32_t& pageNo) {
  return {reinterpret_cast<const std::byte*>(&pageNo), 1, nullptr, nullptr, pageNo};
}

}  // namespace

int32_t TKRVBTreePageIndex::PageNoAt(const TKRVBTreePage& leaf, size_t i) {
  return Load<int32_t>({leaf.KeyAt(i), 4}, 0);
}

size_t TKRVBTreePageIndex::UsageAt(const TKRVBTreePage& leaf, size_t i) {
  return Load<uint16_t>({leaf.ValueAt(i), 2}, 0);
}

// Finds a listed page with room for the amount, trying the cheapest places first: the last entry,
// the page taken last, the rest of the last leaf, then other leaves. The usage of the returned
// page already includes the amount. An empty result means that no page was chosen.
std::optional<int32_t> TKRVBTreePageIndex::TakeRoom(TKRVSessionID session, size_t amount) {
  const size_t limit = RoomLimit(amount);
  const auto take = [&](TKRVBTreePage& leaf, size_t i) {
    const auto sum = static_cast<uint16_t>(UsageAt(leaf, i) + amount);
    leaf.SetValueAt(i, reinterpret_cast<const std::byte*>(&sum));
    return PageNoAt(leaf, i);
  };
  TKRVBTreePage last = tree_.LastLeaf(session);
  if (last.Count() == 0) return {};
  if (UsageAt(last, last.Count() - 1) < limit) return take(last, last.Count() - 1);

  TKRVPageManager::RoomSearch& search = pages_.GetRoomSearch(tree_.RootPageNo);
  TKRVKeyPath path;
  // The remembered page may have left the list since, so it is looked up again. -1 means that none
  // is remembered.
  if (search.Taken != -1 && tree_.Find(session, ProbeOf(search.Taken), path)) {
    TKRVBTreePage leaf = tree_.LeafAt(session, path);
    if (UsageAt(leaf, path.Leaf().Position) < limit) return take(leaf, path.Leaf().Position);
  }
  // The test comes before the decrement, so the unsigned index runs down to 0 without wrapping.
  for (size_t i = last.Count(); i-- > 0;)
    if (UsageAt(last, i) < limit) return search.Taken = take(last, i);

  // After a search that fails, as many new pages are taken as it has looked at leaves. So searches take little time
  // in any table.
  if (search.NewPagesFirst > 0) return --search.NewPagesFirst, std::nullopt;
  constexpr int kMostLeaves = 64;
  // NewPagesFirst is 0 here and doubles as the counter of this search's steps. SearchedTo is the
  // last page number of the leaf looked at before, or -1 to begin at the first leaf.
  for (bool isFromStart = search.SearchedTo == -1; search.NewPagesFirst < kMostLeaves;
       ++search.NewPagesFirst) {
    try {
      const bool isFound =
          tree_.Seek(session, TKRVKeyRelation::Greater, true, ProbeOf(search.SearchedTo), path);
      // The last leaf was checked above, so reaching it ends the round. A search that began in the
      // middle goes back to the start once, and reaching the end a second time stops it.
      if (!isFound || path.Leaf().PageNo == last.PageNo()) {
        search.SearchedTo = -1;
        if (std::exchange(isFromStart, true)) break;
        continue;
      }
      TKRVBTreePage leaf = tree_.LeafAt(session, path);
      // Moving on before the checks makes the next step start behind this leaf, even if the page
      // below can't be loaded.
      search.SearchedTo = PageNoAt(leaf, leaf.Count() - 1);
      const size_t emptiest = FindEmptiest(leaf);
      // Pages that are nearly full aren't worth a write for each record.
      if (UsageAt(leaf, emptiest) >= std::min(limit, RoomLimit(0) - RoomLimit(0) / 8)) continue;
      // The page is loaded before its usage is raised, so an exception here skips it and leaves
      // the counts unchanged.
      pages_.GetPage(session, PageNoAt(leaf, emptiest), ListedType());
      // Success clears the steps counted so far, otherwise they would hold back the next search.
      search.NewPagesFirst = 0;
      return search.Taken = take(leaf, emptiest);
    } catch (const EKRVException&) {
      // Damage is reported when that part of the table is read. New records do without its room.
    }
  }
  return {};
}

// Of equally used pages the first wins. The leaf must have entries, since an empty one would also
// give 0.
size_t TKRVBTreePageIndex::FindEmptiest(const TKRVBTreePage& leaf) {
  size_t emptiest = 0, least = SIZE_MAX;
  for (size_t i = 0, count = leaf.Count(); i < count; ++i) {
    const size_t used = UsageAt(leaf, i);
    if (used >= least) continue;
    least = used;
    emptiest = i;
  }
  return emptiest;
}

// A page that isn't listed yet is entered with the amount as its usage and remembered, so that
// TakeRoom tries it early.
void TKRVBTreePageIndex::AddUsage(TKRVSessionID session, size_t amount, int32_t pageNo) {
  TKRVKeyPath path;
  if (!tree_.Find(session, ProbeOf(pageNo), path)) {
    const auto used = static_cast<uint16_t>(amount);
    tree_.Insert(session, ProbeOf(pageNo), reinterpret_cast<const std::byte*>(&used));
    pages_.GetRoomSearch(tree_.RootPageNo).Taken = pageNo;
    return;
  }
  TKRVBTreePage leaf = tree_.LeafAt(session, path);
  const size_t used = UsageAt(leaf, path.Leaf().Position);
  // Checked before the sum is narrowed to 16 bits, so a full page is refused with its stored usage
  // unchanged.
  if (used >= RoomLimit(amount))
    throw EKRVException(errors::PageListFull, "Cannot add data item to page. Page is full");
  const auto sum = static_cast<uint16_t>(used + amount);
  leaf.SetValueAt(path.Leaf().Position, reinterpret_cast<const std::byte*>(&sum));
}

void TKRVBTreePageIndex::RemoveUsage(TKRVSessionID session, size_t amount, int32_t pageNo) {
  TKRVKeyPath& path = lastRemoved_;
  if (!tree_.Find(session, ProbeOf(pageNo), path))
    throw EKRVException(errors::PageListPageInvalid, "Invalid page number");
  {
    // The block ends the life of this leaf object before Delete changes the tree.
    TKRVBTreePage leaf = tree_.LeafAt(session, path);
    const size_t used = UsageAt(leaf, path.Leaf().Position);
    // Without this check the unsigned subtraction below could wrap, and an entry with a usage of 0
    // would be deleted as if its last item had gone.
    if (used < amount || used == 0)
      throw EKRVException(errors::PageListEmpty, "Index error: page is empty");
    // Taking 2 from a usage of 5 stores 3, while taking all 5 falls through and deletes the entry.
    if (used > amount) {
      const auto rest = static_cast<uint16_t>(used - amount);
      leaf.SetValueAt(path.Leaf().Position, reinterpret_cast<const std::byte*>(&rest));
      return;
    }
  }
  tree_.Delete(session, ProbeOf(pageNo));
}

// Adds up the usage only while the whole list fits in the root page. A taller tree gives 0 as
// well, so 0 doesn't prove that the list is empty.
int64_t TKRVBTreePageIndex::SumOfShortList(TKRVSessionID session) const {
  const TKRVBTreePage root = tree_.Root(session);
  int64_t sum = 0;
  for (size_t i = 0; root.IsLeaf() && i < root.Count(); ++i)
    sum += static_cast<int64_t>(UsageAt(root, i));
  return sum;
}

std::optional<TKRVBTreePageIndex::Entry> TKRVBTreePageIndex::GetFirstPage(
    TKRVSessionID session) const {
  // The search is strictly greater, so starting from the smallest number finds the first entry.
  // GetLastPage mirrors this from the largest.
  return Neighbour(session, TKRVKeyRelation::Greater, INT32_MIN);
}
std::optional<TKRVBTreePageIndex::Entry> TKRVBTreePageIndex::GetLastPage(
    TKRVSessionID session) const {
  return Neighbour(session, TKRVKeyRelation::Less, INT32_MAX);
}
std::optional<TKRVBTreePageIndex::Entry> TKRVBTreePageIndex::GetNextPage(TKRVSessionID session,
                                                                         int32_t pageNo) const {
  return Neighbour(session, TKRVKeyRelation::Greater, pageNo);
}
std::optional<TKRVBTreePageIndex::Entry> TKRVBTreePageIndex::GetPriorPage(TKRVSessionID session,
                                                                          int32_t pageNo) const {
  return Neighbour(session, TKRVKeyRelation::Less, pageNo);
}

std::optional<TKRVBTreePageIndex::Entry> TKRVBTreePageIndex::Neighbour(TKRVSessionID session,
                                                                       TKRVKeyRelation relation,
                                                                       int32_t pageNo) const {
  TKRVKeyPath path;
  const bool isNext = relation == TKRVKeyRelation::Greater;
  if (!tree_.Seek(session, relation, isNext, ProbeOf(pageNo), path)) return {};
  const TKRVBTreePage leaf = tree_.LeafAt(session, path);
  const auto position = static_cast<size_t>(path.Leaf().Position);
  const Entry found = {PageNoAt(leaf, position), UsageAt(leaf, position)};
  // In a damaged tree, a walk could go round for ever.
  if (isNext ? found.PageNo <= pageNo : found.PageNo >= pageNo) TKRVBTreePage::FailCorrupt();
  return found;
}

// Walks the pages in order of their numbers and subtracts each count until the record falls inside
// one. With counts of 3, 5 and 2, record 6 becomes 6 - 3 = 3, which is below 5: position 3 on the
// second page. Numbers are zero-based, and those below 0 or past the end throw.
TKRVBTreeRecordPageIndex::Place TKRVBTreeRecordPageIndex::FindPageByRecordNo(
    TKRVSessionID session, int64_t recordNo) const {
  TKRVKeyPath path;
  if (recordNo >= 0 && tree_.First(session, path)) {
    do {
      const TKRVBTreePage leaf = tree_.LeafAt(session, path);
      const auto used = static_cast<int64_t>(UsageAt(leaf, path.Leaf().Position));
      if (recordNo < used) return {PageNoAt(leaf, path.Leaf().Position), recordNo};
      recordNo -= used;
    } while (tree_.Next(session, path));
  }
  throw EKRVException(errors::PageListPositionTooLarge,
                      "Cannot set RecNo greater than RecordCount");
}

// The counterpart of FindPageByRecordNo: it walks back from the page and adds the counts before
// it. In the example with 3, 5 and 2, the second page gives 3. The page's own records aren't
// included, and the time taken grows with the number of pages before it.
int64_t TKRVBTreeRecordPageIndex::GetRecordsBefore(TKRVSessionID session, int32_t pageNo) const {
  TKRVKeyPath path;
  if (!tree_.Find(session, ProbeOf(pageNo), path))
    throw EKRVException(errors::PageListRemoveInvalid, "Invalid page number");
  int64_t before = 0;
  while (tree_.Prior(session, path)) {
    before += static_cast<int64_t>(
        UsageAt(tree_.LeafAt(session, path), static_cast<size_t>(path.Leaf().Position)));
  }
  return before;
}

}  // namespace krv
