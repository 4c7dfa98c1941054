// While a process has page n lent to a result, it holds a shared lock on byte kPlace + n, far behind the end of the
// file. The lock ends with the process.

#include "lent_page_locks.h"

#include <algorithm>

namespace krv {
namespace {

constexpr int64_t kPlace = int64_t{1} << 60;
constexpr int64_t kMostPages = int64_t{1} << 31;
constexpr int kMostRanges = 1000;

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
  if (!file_.HasLocks() || ranges_ >= kMostRanges) return false;
  for (size_t i = 0; i < runs.size(); ++i) {
    if (file_.LockShared(kPlace + runs[i].first, runs[i].count)) {
      Note(runs[i], true);
      continue;
    }
    for (const TKRVPageRun locked : runs.first(i)) {
      file_.UnlockByte(kPlace + locked.first, locked.count);
      Note(locked, false);
    }
    return false;
  }
  return true;
}

void TKRVLentPageLocks::Unlock(std::span<const TKRVPageRun> runs) {
  const std::lock_guard guard(mutex_);
  for (const TKRVPageRun run : runs) {
    file_.UnlockByte(kPlace + run.first, run.count);
    Note(run, false);
  }
}

void TKRVLentPageLocks::Note(TKRVPageRun run, bool isLocked) {
  const auto first = static_cast<size_t>(run.first), end = first + static_cast<size_t>(run.count);
  if (end > isLocked_.size()) isLocked_.resize(end);
  std::fill(isLocked_.begin() + static_cast<ptrdiff_t>(first),
            isLocked_.begin() + static_cast<ptrdiff_t>(end), isLocked);
  const int added = 1 - IsLocked(run.first - int64_t{1}) - IsLocked(static_cast<int64_t>(end));
  ranges_ += isLocked ? added : -added;
}

std::vector<int32_t> TKRVLentPageLocks::FindAmong(std::span<const int32_t> pages) const {
  const std::lock_guard guard(mutex_);
  if (pages.empty() || (ranges_ == 0 && !file_.IsLockedElsewhere(kPlace, kMostPages))) return {};
  std::vector<int32_t> sorted(pages.begin(), pages.end()), found;
  std::ranges::sort(sorted);
  sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
  for (const auto [first, count] : TKRVPageRun::Join(sorted)) {
    const int64_t begin = kPlace + first, end = begin + count;
    std::vector<platform::SharedFile::ByteRange> elsewhere;
    if (file_.IsLockedElsewhere(begin, count)) {
      elsewhere = file_.FindLocksElsewhere(begin, count);
      // Let go in between, or the system doesn't say: they count as locked.
      if (elsewhere.empty()) elsewhere.push_back({begin, end});
    }
    std::ranges::sort(elsewhere, {}, &platform::SharedFile::ByteRange::start);
    auto range = elsewhere.begin();
    for (int64_t byte = begin; byte < end; ++byte) {
      while (range != elsewhere.end() && range->end <= byte) ++range;
      if (IsLocked(byte - kPlace) || (range != elsewhere.end() && range->start <= byte))
        found.push_back(static_cast<int32_t>(byte - kPlace));
    }
  }
  return found;
}

}  // namespace krv
