// While a process has page n lent to a result, it holds a shared lock on byte kPlace + n, far behind the end of the
// file. The lock ends with the process.
//
// Whenever anybody locks a byte, the system searches all locked ranges of the file. To have few of them, a process also
// locks the gaps between its ranges (it closes them), the narrowest ones first. Pages in a closed gap that somebody
// gives up are freed a little later.

#include "lent_page_locks.h"

#include <algorithm>

namespace krv {
namespace {

constexpr int64_t kPlace = int64_t{1} << 60;
constexpr int64_t kMostPages = int64_t{1} << 31;
constexpr int kMostGaps = 63;  // that are open

}  // namespace

std::vector<TKRVPageRun> TKRVPageRun::Join(std::span<const int32_t> pages) {
  std::vector<TKRVPageRun> runs;
  for (const int32_t page : pages) {
    if (runs.empty() || page != runs.back().first + runs.back().count) runs.push_back({page, 0});
    ++runs.back().count;
  }
  return runs;
}

bool TKRVLentPageLocks::Lock(std::span<const TKRVPageRun> runs) {
  const std::lock_guard guard(mutex_);
  if (!file_.HasLocks()) return false;
  for (size_t i = 0; i < runs.size(); ++i) {
    if (Add(runs[i])) continue;
    for (const TKRVPageRun locked : runs.first(i)) Remove(locked);
    return false;
  }
  return true;
}

void TKRVLentPageLocks::Unlock(std::span<const TKRVPageRun> runs) {
  const std::lock_guard guard(mutex_);
  for (const TKRVPageRun run : runs) Remove(run);
}

bool TKRVLentPageLocks::Add(TKRVPageRun run) {
  const int32_t end = run.first + run.count;
  const auto next = runs_.lower_bound(run.first);
  // In a damaged file, values may share pages.
  if ((next != runs_.end() && next->first < end) ||
      (next != runs_.begin() && std::prev(next)->second > run.first))
    return false;
  const auto added = runs_.emplace_hint(next, run.first, end);
  SetGapAround(added, false);
  const bool isLocked = file_.LockShared(kPlace + run.first, run.count);
  SetGapsBeside(added, true);
  if (!isLocked) Remove(run);
  if (openGaps_ > kMostGaps) CloseMoreGaps();
  return isLocked;
}

void TKRVLentPageLocks::Remove(TKRVPageRun run) {
  const auto removed = runs_.find(run.first);
  SetGapsBeside(removed, false);
  file_.UnlockByte(kPlace + run.first, run.count);
  SetGapAround(removed, true);
  runs_.erase(removed);
  if (runs_.empty()) widestClosed_ = 0;
}

void TKRVLentPageLocks::SetGap(int32_t first, int32_t end, bool isThere) {
  const int32_t width = end - first;
  if (width > widestClosed_)
    openGaps_ += isThere ? 1 : -1;
  else if (width > 0)
    isThere ? file_.LockShared(kPlace + first, width) : file_.UnlockByte(kPlace + first, width);
}

void TKRVLentPageLocks::SetGapsBeside(Runs::const_iterator run, bool isThere) {
  if (run != runs_.begin()) SetGap(std::prev(run)->second, run->first, isThere);
  if (const auto next = std::next(run); next != runs_.end())
    SetGap(run->second, next->first, isThere);
}

// Sets the gap that there is without this run.
void TKRVLentPageLocks::SetGapAround(Runs::const_iterator run, bool isThere) {
  const auto next = std::next(run);
  if (run != runs_.begin() && next != runs_.end())
    SetGap(std::prev(run)->second, next->first, isThere);
}

void TKRVLentPageLocks::CloseMoreGaps() {
  while (openGaps_ > kMostGaps) {
    const int32_t before = widestClosed_;
    widestClosed_ = std::max(2 * before, 1);
    for (auto run = runs_.begin(), next = std::next(run); next != runs_.end(); run = next++)
      if (next->first - run->second > before && next->first - run->second <= widestClosed_) {
        --openGaps_;
        SetGap(run->second, next->first, true);
      }
  }
}

bool TKRVLentPageLocks::IsLent(int32_t page) const {
  const auto behind = runs_.upper_bound(page);
  return behind != runs_.begin() && std::prev(behind)->second > page;
}

std::vector<int32_t> TKRVLentPageLocks::FindAmong(std::span<const int32_t> pages) const {
  const std::lock_guard guard(mutex_);
  if (pages.empty() || (runs_.empty() && !file_.IsLockedElsewhere(kPlace, kMostPages))) return {};
  std::vector<int32_t> sorted(pages.begin(), pages.end()), found;
  std::ranges::sort(sorted);
  sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
  for (const auto [first, count] : TKRVPageRun::Join(sorted)) {
    const int64_t begin = kPlace + first, end = begin + count;
    std::vector<platform::SharedFile::ByteRange> elsewhere;
    if (file_.IsLockedElsewhere(begin, count)) {
      elsewhere = file_.FindLocksElsewhere(begin, count);
      // The lock was released in between, or the system can't tell its range: the pages count as
      // locked.
      if (elsewhere.empty()) elsewhere.push_back({begin, end});
    }
    std::ranges::sort(elsewhere, {}, &platform::SharedFile::ByteRange::start);
    auto range = elsewhere.begin();
    for (int64_t byte = begin; byte < end; ++byte) {
      while (range != elsewhere.end() && range->end <= byte) ++range;
      if (IsLent(static_cast<int32_t>(byte - kPlace)) ||
          (range != elsewhere.end() && range->start <= byte))
        found.push_back(static_cast<int32_t>(byte - kPlace));
    }
  }
  return found;
}

}  // namespace krv
