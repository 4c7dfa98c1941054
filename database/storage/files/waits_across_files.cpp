#include "waits_across_files.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "forks.h"
#include "table_lock_manager.h"
#include "table_waits.h"
#include "thread_number.h"

namespace krv {
namespace {

struct TFile {
  TKRVDatabaseTableLockManager* locks;
  TKRVDiskPageManager* pages;
  uint64_t number;  // in its file system: the same for all processes

  TKRVTableWaits Waits() const { return TKRVTableWaits(*pages); }
};

struct TPlace {
  const TFile* file;
  int32_t session;

  auto Order() const { return std::pair(file->number, session); }
};

struct TWait {
  const TKRVDatabaseTableLockManager* locks;
  int32_t session;
  // In the other files, the sessions of the same user.
  std::vector<std::pair<const TKRVDatabaseTableLockManager*, int32_t>> told;
  int circles = 0;  // found in a row
};

// Locked before the locks of a single file, never after them.
struct TState {
  std::mutex mutex;
  std::vector<TFile> files;
  std::map<int, TWait> waits;
  std::atomic<size_t> fileCount = 0;

  const TFile* Find(const TKRVDatabaseTableLockManager* locks) const {
    const auto found = std::ranges::find(files, locks, &TFile::locks);
    return found == files.end() ? nullptr : &*found;
  }
};

TState& State() { return OfThisProcess<TState>(); }

// Where the user of a session waits who has a lock there.
std::optional<TPlace> FindWait(const TState& state, const TPlace& holder) {
  if (holder.file->locks->IsWaiting(holder.session, *holder.file->pages)) return holder;
  if (const auto thread = holder.file->locks->UserOf(holder.session)) {
    const auto wait = state.waits.find(*thread);
    if (wait == state.waits.end()) return {};
    const TFile* const file = state.Find(wait->second.locks);
    return file ? std::optional(TPlace{file, wait->second.session}) : std::nullopt;
  }
  const auto other = holder.file->Waits().FindInOtherFile(holder.session);
  if (!other) return {};
  // Files of different file systems may have one number.
  const auto file = std::ranges::find_if(state.files, [&](const TFile& open) {
    return other->IsIn(open.number) && open.locks->IsWaiting(other->session, *open.pages);
  });
  return file == state.files.end() ? std::nullopt : std::optional(TPlace{&*file, other->session});
}

// Follows who waits for whom, from `start` on, until that leads back to this thread. Places that
// come later in the order aren't followed: each circle is found by the last one in it.
bool IsInCircle(const TState& state, const TPlace& start) {
  struct Holder {
    TPlace place;
    bool isBehindOtherFile;
  };
  std::vector<Holder> holders;
  const auto addHolders = [&](const TPlace& waiting, bool isBehindOtherFile) {
    for (const int32_t session :
         waiting.file->locks->FindBlockers(waiting.session, *waiting.file->pages))
      holders.push_back({{waiting.file, session}, isBehindOtherFile});
  };
  std::set<std::pair<uint64_t, int32_t>> seen = {start.Order()};
  addHolders(start, false);
  while (!holders.empty()) {
    const auto [holder, isBehindOtherFile] = holders.back();
    holders.pop_back();
    // Circles within a file are found there.
    if (holder.file->locks->UserOf(holder.session) == ThisThread()) {
      if (isBehindOtherFile) return true;
      continue;
    }
    const std::optional<TPlace> waiting = FindWait(state, holder);
    if (!waiting || waiting->Order() > start.Order() || !seen.insert(waiting->Order()).second)
      continue;
    addHolders(*waiting, isBehindOtherFile || waiting->file != holder.file);
  }
  return false;
}

}  // namespace

void TKRVWaitsAcrossFiles::AddFile(TKRVDatabaseTableLockManager& locks,
                                   TKRVDiskPageManager& pages) {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  state.files.push_back({&locks, &pages, pages.File().GetNumber()});
  state.fileCount = state.files.size();
}

void TKRVWaitsAcrossFiles::RemoveFile(const TKRVDatabaseTableLockManager& locks) {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  std::erase_if(state.files, [&](const TFile& file) { return file.locks == &locks; });
  state.fileCount = state.files.size();
}

TKRVWaitsAcrossFiles::Findings TKRVWaitsAcrossFiles::Await(
    const TKRVDatabaseTableLockManager& locks, int32_t session) {
  TState& state = State();
  if (state.fileCount < 2) return {};
  const std::lock_guard guard(state.mutex);
  const TFile* const own = state.Find(&locks);
  if (!own) return {};
  const auto [wait, isNew] = state.waits.try_emplace(ThisThread(), TWait{&locks, session, {}});
  if (isNew) {
    for (const TFile& file : state.files) {
      if (&file == own) continue;
      for (const int32_t other : file.locks->SessionsOf(ThisThread())) {
        file.Waits().TellOfOtherFile(other, {MarkOfFile(own->number), session});
        wait->second.told.emplace_back(file.locks, other);
      }
    }
  }
  // Not everything is seen at the same moment. A circle that is real is still there the next time.
  int& circles = wait->second.circles;
  circles = IsInCircle(state, {own, session}) ? circles + 1 : 0;
  return {.isInCircle = circles > 1, .hasOtherLocks = !wait->second.told.empty()};
}

void TKRVWaitsAcrossFiles::EndWait() {
  TState& state = State();
  if (state.fileCount == 0) return;
  const std::lock_guard guard(state.mutex);
  const auto wait = state.waits.find(ThisThread());
  if (wait == state.waits.end()) return;
  const TFile* const own = state.Find(wait->second.locks);
  for (const auto& [locks, session] : wait->second.told)
    if (const TFile* const file = state.Find(locks); file && own)
      file->Waits().EndOfOtherFile(session, {MarkOfFile(own->number), wait->second.session});
  state.waits.erase(wait);
}

}  // namespace krv
