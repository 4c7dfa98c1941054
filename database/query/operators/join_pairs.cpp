/*
 * Finds, for one outer row of a join, the inner rows that may be its partners, as a range of the
 * inner store or as a list of pairs within it. Choose picks a finder by the keys and the order of
 * the outer side, and wraps it in a second one if there are links. The finders by key remember the
 * last run of equal inner rows and reuse it while the outer key stays the same, so the inner store
 * has to be sorted by its keys. They hold references to the sides, stores and links, which have to
 * outlive them.
 */
#include "join_pairs.h"

#include <algorithm>
#include <vector>

namespace krv {

namespace {

class TAllRows final : public TPairFinder {
 public:
  explicit TAllRows(const TRowStore& inner) : inner_(inner) {}
  TCandidates Find(size_t) override { return {{0, inner_.Count()}}; }

 private:
  const TRowStore& inner_;
};

// Two sorted inputs whose keys are their prefixes.
class TPrefixMerge final : public TPairFinder {
 public:
  TPrefixMerge(const TRowStore& outer, const TRowStore& inner) : outer_(outer), inner_(inner) {}

  // Outer rows have to come in ascending order, as the run only moves forward. With inner prefixes
  // 3, 5, 5, 8, an outer 5 gets rows 1 and 2, a second 5 gets the same run without a search, and a
  // 6 gets an empty run at row 3, where the search for an 8 then starts.
  TCandidates Find(size_t outerRow) override {
    const uint64_t key = outer_.PrefixOf(outerRow);
    if (key == 0) {
      // Emptying the run at its end, not at 0, keeps the place from which the next key goes on.
      run_.First = run_.End;  // NULL
    } else if (run_.Count() == 0 || inner_.PrefixOf(run_.First) != key) {
      while (run_.End < inner_.Count() && inner_.PrefixOf(run_.End) < key) ++run_.End;
      run_.First = run_.End;
      while (run_.End < inner_.Count() && inner_.PrefixOf(run_.End) == key) ++run_.End;
    }
    return {run_};
  }

 private:
  const TRowStore &outer_, &inner_;
  TRowRange run_;
};

// A merge of two sorted inputs, or a binary search for the keys of an outer one in any order.
class TKeyMerge final : public TPairFinder {
 public:
  TKeyMerge(const TJoinSide& outer, const TJoinSide& inner, bool isOuterSorted)
      : outer_(outer), inner_(inner), isOuterSorted_(isOuterSorted) {}

  TCandidates Find(size_t outerRow) override {
    const TRow row = outer_.Store.Visit(outerRow);
    const TRowStore& inner = inner_.Store;
    const auto compareWith = [&](size_t i) {
      return CompareRows(inner.Visit(i), inner_.Keys, row, outer_.Keys);
    };
    if (HasNull(row, outer_.Keys)) {
      run_.First = run_.End;
    } else if (run_.Count() == 0 || compareWith(run_.First) != 0) {
      // The run may lie behind the key when the outer rows are unsorted, so the search covers the
      // whole store again. It ends at the first inner row that isn't less than the key, and the
      // loop after it then stops at once.
      if (!isOuterSorted_) {
        run_.End = 0;
        for (size_t end = inner.Count(); run_.End < end;) {
          const size_t middle = run_.End + (end - run_.End) / 2;
          compareWith(middle) < 0 ? run_.End = middle + 1 : end = middle;
        }
      }
      while (run_.End < inner.Count() && compareWith(run_.End) < 0) ++run_.End;
      run_.First = run_.End;
      while (run_.End < inner.Count() && compareWith(run_.End) == 0) ++run_.End;
    }
    return {run_};
  }

 private:
  const TJoinSide &outer_, &inner_;
  const bool isOuterSorted_;
  TRowRange run_;
};

// Pairs that the links find; they are asked once for all outer rows that have the same run.
class TLinkedPairs final : public TPairFinder {
 public:
  TLinkedPairs(std::unique_ptr<TPairFinder> byKeys, const TJoinSide& outer, const TJoinLinks& links)
      : byKeys_(std::move(byKeys)), outer_(outer), links_(links) {}

  TCandidates Find(size_t outerRow) override {
    TCandidates candidates = byKeys_->Find(outerRow);
    // Rows below end_ belong to a group whose pairs are already in pairs_. Rows have to be asked
    // for in ascending order, because next_ passes the pairs of each row only once.
    if (outerRow >= end_) FindPairs(outerRow, candidates.Run);
    if (found_ == TJoinLinks::TFound::Nothing) return candidates;
    const size_t first = next_;
    while (next_ < pairs_.size() && pairs_[next_].Outer() == outerRow) ++next_;
    candidates.AreListed = true;
    candidates.Pairs = std::span(pairs_).subspan(first, next_ - first);
    candidates.ArePartners = found_ == TJoinLinks::TFound::AllAndOnly;
    return candidates;
  }

 private:
  void FindPairs(size_t outerRow, TRowRange run) {
    const TRowStore& rows = outer_.Store;
    const auto hasSameKey = [&](size_t row) {
      return CompareRows(rows[row], outer_.Keys, rows[outerRow], outer_.Keys) == 0;
    };
    // Only neighbours with equal keys form a group; an equal key further on is asked for again.
    for (end_ = outerRow + 1; end_ < rows.Count() && hasSameKey(end_);) ++end_;
    found_ = links_.FindPairs(outer_, {outerRow, end_}, run, pairs_);
    next_ = 0;
  }

  const std::unique_ptr<TPairFinder> byKeys_;
  const TJoinSide& outer_;
  const TJoinLinks& links_;
  size_t end_ = 0;  // the first outer row for which the links have not been asked
  TJoinLinks::TFound found_ = {};
  std::vector<TJoinLinks::TPair> pairs_;
  size_t next_ = 0;
};

}  // namespace

std::unique_ptr<TPairFinder> TPairFinder::Choose(const TJoinSide& outer, const TJoinSide& inner,
                                                 const TJoinLinks& links, bool isOuterSorted) {
  std::unique_ptr<TPairFinder> finder;
  if (outer.Keys.empty()) {
    finder = std::make_unique<TAllRows>(inner.Store);
  } else if (isOuterSorted && LeavesPrefixes(outer.Keys)) {
    finder = std::make_unique<TPrefixMerge>(outer.Store, inner.Store);
  } else {
    finder = std::make_unique<TKeyMerge>(outer, inner, isOuterSorted);
  }
  if (links.IsEmpty()) return finder;
  return std::make_unique<TLinkedPairs>(std::move(finder), outer, links);
}

}  // namespace krv
