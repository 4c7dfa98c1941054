// A loan is listed by its first page: when that is removed, so are all others. Reading takes only the lock of the loan,
// saving also that of the list. So no reader waits for work on other loans.

#include "lent_pages.h"

#include <algorithm>
#include <exception>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "krv_exception.h"
#include "lent_page_locks.h"
#include "stored_pages.h"

namespace krv {

struct TKRVLentPages::State {
  using Unsaved = std::unordered_multimap<int32_t, SavedLoan*>;

  const TKRVStoredPages& pages;    // as long as something isn't saved
  TKRVLentPageLocks* const locks;  // likewise
  const size_t pageSize;
  std::mutex lock = {};
  Unsaved unsaved = {};  // by their first page

  void End(Unsaved::iterator loan);
};

class TKRVLentPages::SavedLoan final : public Loan, public std::enable_shared_from_this<SavedLoan> {
 public:
  // Where others may write the file, the first page has this `changeCounter`, and some pages are `locked`.
  SavedLoan(std::shared_ptr<State> state, std::span<const int32_t> pages,
            std::vector<TKRVPageRun> locked, std::optional<int32_t> changeCounter,
            std::shared_ptr<TKRVValueFile> file)
      : state_(std::move(state)),
        runs_(TKRVPageRun::Join(pages)),
        locked_(std::move(locked)),
        changeCounter_(changeCounter),
        file_(std::move(file)) {}

  ~SavedLoan() override {
    const std::lock_guard lock(state_->lock);
    const auto [first, end] = state_->unsaved.equal_range(FirstPage());
    const auto found = std::find_if(first, end, [&](auto& entry) { return entry.second == this; });
    if (found != end) state_->End(found);
  }

  void Read(const std::function<void(std::span<const std::byte>)>& take) override {
    const std::lock_guard lock(lock_);
    if (failure_) std::rethrow_exception(failure_);
    ForEachPart([&](int32_t first, int64_t offset, std::span<std::byte> images) {
      if (!inMemory_.empty())
        std::copy_n(inMemory_.begin() + offset, images.size(), images.begin());
      else
        saved_ ? file_->Read(*saved_ + offset, images) : ReadPages(first, images);
      for (size_t at = 0; at < images.size(); at += state_->pageSize)
        take(images.subspan(at, state_->pageSize).subspan(PageHeader::kSize));
    });
    if (!saved_ && inMemory_.empty()) RequireUnchanged();
  }

  bool IsSavedTo(const std::shared_ptr<TKRVValueFile>& file) const { return file_ == file; }
  const std::vector<TKRVPageRun>& Locked() const { return locked_; }
  std::optional<int32_t> ChangeCounter() const { return changeCounter_; }

  // Call it with the lock of the list, from which the caller removes the loan.
  void Save() noexcept {
    const std::lock_guard lock(lock_);
    const auto saveBy = [&](auto write) {
      ForEachPart([&](int32_t first, int64_t offset, std::span<std::byte> images) {
        ReadPages(first, images);
        write(offset, images);
      });
    };
    try {
      int64_t pages = 0;
      for (const TKRVPageRun& run : runs_) pages += run.count;
      const int64_t place = file_->Allocate(pages * static_cast<int64_t>(state_->pageSize));
      try {
        saveBy([&](int64_t offset, auto images) { file_->Write(place + offset, images); });
        RequireUnchanged();
        saved_ = place;
      } catch (const EKRVWriteFailure&) {  // the disk has no room
        std::vector<std::byte> content;
        saveBy([&](int64_t, auto images) {
          content.insert(content.end(), images.begin(), images.end());
        });
        RequireUnchanged();
        inMemory_ = std::move(content);
      }
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

 private:
  int32_t FirstPage() const { return runs_.front().first; }

  // All pages of a value are given up before any of them is reused, so it is enough to check the
  // first one.
  void RequireUnchanged() const {
    if (changeCounter_) state_->pages.RequireValue(FirstPage(), *changeCounter_);
  }

  void ReadPages(int32_t first, std::span<std::byte> images) const {
    try {
      state_->pages.ReadValue(first, images);
    } catch (const EKRVException&) {
      RequireUnchanged();  // its message says more
      throw;
    }
  }

  // Calls `use`(number of the first page, offset among all pages, room for some neighbours).
  void ForEachPart(auto use) const {
    constexpr int32_t kTogether = 64;
    std::vector<std::byte> images;
    int64_t offset = 0;
    for (const auto [first, count] : runs_)
      for (int32_t done = 0; done < count; done += kTogether) {
        images.resize(static_cast<size_t>(std::min(kTogether, count - done)) * state_->pageSize);
        use(first + done, offset, std::span(images));
        offset += std::ssize(images);
      }
  }

  const std::shared_ptr<State> state_;
  const std::vector<TKRVPageRun> runs_, locked_;
  const std::optional<int32_t> changeCounter_;
  const std::shared_ptr<TKRVValueFile> file_;

  std::mutex lock_;               // of what follows
  std::optional<int64_t> saved_;  // where in the file
  std::vector<std::byte> inMemory_;
  std::exception_ptr failure_;
};

// Removes a loan that is saved, or that nobody needs any more. Its pages stay locked if another
// loan has them, too.
void TKRVLentPages::State::End(Unsaved::iterator loan) {
  const auto [firstPage, ended] = *loan;
  unsaved.erase(loan);
  if (!locks || unsaved.contains(firstPage)) return;
  locks->Unlock(ended->Locked());
}

TKRVLentPages::TKRVLentPages(const TKRVStoredPages& pages, TKRVLentPageLocks* locks)
    : state_(new State{pages, locks, pages.PageSize}) {}

std::shared_ptr<TKRVLentPages::Loan> TKRVLentPages::Lend(
    std::span<const int32_t> pages, std::span<const int32_t> listPages,
    const std::shared_ptr<TKRVValueFile>& file) {
  std::shared_ptr<SavedLoan> loan;  // its destructor takes the lock, too
  const std::lock_guard lock(state_->lock);
  const auto [first, end] = state_->unsaved.equal_range(pages.front());
  for (auto known = first; known != end; ++known)
    if (known->second->IsSavedTo(file) && (loan = known->second->weak_from_this().lock()))
      return loan;

  std::vector<TKRVPageRun> locked;
  std::optional<int32_t> changeCounter;
  if (first != end) {
    locked = first->second->Locked();
    changeCounter = first->second->ChangeCounter();
  } else if (state_->locks) {
    std::vector<int32_t> all(pages.begin(), pages.end());
    all.insert(all.end(), listPages.begin(), listPages.end());
    std::ranges::sort(all);
    locked = TKRVPageRun::Join(all);
    if (!state_->locks->Lock(locked)) return nullptr;
    changeCounter = state_->pages.FindValueCounter(pages.front());
    if (!changeCounter) {
      state_->locks->Unlock(locked);
      return nullptr;
    }
  }
  loan = std::make_shared<SavedLoan>(state_, pages, std::move(locked), changeCounter, file);
  state_->unsaved.emplace(pages.front(), loan.get());
  return loan;
}

// Nothing to do where others may write the file: there, lent pages stay as they are.
void TKRVLentPages::SaveBeforeRemoving(int32_t pageNo) noexcept {
  if (state_->locks) return;
  const std::lock_guard lock(state_->lock);
  if (state_->unsaved.empty()) return;
  const auto [first, end] = state_->unsaved.equal_range(pageNo);
  for (auto loan = first; loan != end; ++loan) loan->second->Save();
  state_->unsaved.erase(first, end);
}

void TKRVLentPages::SaveAll() noexcept {
  const std::lock_guard lock(state_->lock);
  for (const auto& [page, loan] : state_->unsaved) loan->Save();
  while (!state_->unsaved.empty()) state_->End(state_->unsaved.begin());
}

}  // namespace krv
