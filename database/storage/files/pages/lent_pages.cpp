// The first page of a loan tells that it is given up. Who reads holds the lock of his loan only, and who saves
// also that of the list: so nobody who reads waits for the work of others.

#include "lent_pages.h"

#include <algorithm>
#include <exception>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "disk_page_manager.h"
#include "krv_exception.h"

namespace krv {

struct TKRVLentPages::State {
  TKRVDiskPageManager& pages;  // as long as something isn't saved
  const size_t pageSize, headerSize;
  std::mutex lock = {};
  std::unordered_multimap<int32_t, SavedLoan*> unsaved = {};  // by their first page
};

class TKRVLentPages::SavedLoan final : public Loan, public std::enable_shared_from_this<SavedLoan> {
 public:
  SavedLoan(std::shared_ptr<State> state, std::span<const int32_t> pages,
            std::shared_ptr<TKRVValueFile> file)
      : state_(std::move(state)), file_(std::move(file)) {
    for (const int32_t page : pages) {
      if (runs_.empty() || page != runs_.back().first + runs_.back().count)
        runs_.push_back({page, 0});
      ++runs_.back().count;
    }
  }

  ~SavedLoan() override {
    const std::lock_guard lock(state_->lock);
    const auto [first, end] = state_->unsaved.equal_range(FirstPage());
    const auto found = std::find_if(first, end, [&](auto& entry) { return entry.second == this; });
    if (found != end) state_->unsaved.erase(found);
  }

  void Read(const std::function<void(std::span<const std::byte>)>& take) override {
    const std::lock_guard lock(lock_);
    if (failure_) std::rethrow_exception(failure_);
    ForEachPart([&](int32_t first, int64_t offset, std::span<std::byte> images) {
      if (!inMemory_.empty())
        std::copy_n(inMemory_.begin() + offset, images.size(), images.begin());
      else
        saved_ ? file_->Read(*saved_ + offset, images) : state_->pages.ReadLentPages(first, images);
      for (size_t at = 0; at < images.size(); at += state_->pageSize)
        take(images.subspan(at, state_->pageSize).subspan(state_->headerSize));
    });
  }

  bool IsSavedTo(const std::shared_ptr<TKRVValueFile>& file) const { return file_ == file; }

  // With the lock of the list, from which the caller takes it.
  void Save() noexcept {
    const std::lock_guard lock(lock_);
    const auto saveBy = [&](auto write) {
      ForEachPart([&](int32_t first, int64_t offset, std::span<std::byte> images) {
        state_->pages.ReadLentPages(first, images);
        write(offset, images);
      });
    };
    try {
      int64_t pages = 0;
      for (const Run& run : runs_) pages += run.count;
      const int64_t place = file_->Allocate(pages * static_cast<int64_t>(state_->pageSize));
      try {
        saveBy([&](int64_t offset, auto images) { file_->Write(place + offset, images); });
        saved_ = place;
      } catch (const EKRVWriteFailure&) {  // the disk has no room
        std::vector<std::byte> content;
        saveBy([&](int64_t, auto images) {
          content.insert(content.end(), images.begin(), images.end());
        });
        inMemory_ = std::move(content);
      }
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

 private:
  struct Run {
    int32_t first, count;
  };

  int32_t FirstPage() const { return runs_.front().first; }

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
  const std::shared_ptr<TKRVValueFile> file_;
  std::vector<Run> runs_;

  std::mutex lock_;               // of what follows
  std::optional<int64_t> saved_;  // where in the file
  std::vector<std::byte> inMemory_;
  std::exception_ptr failure_;
};

TKRVLentPages::TKRVLentPages(TKRVDiskPageManager& pages)
    : state_(new State{pages, pages.PageSize(), pages.PageHeaderSize()}) {}

std::shared_ptr<TKRVLentPages::Loan> TKRVLentPages::Lend(
    std::span<const int32_t> pages, const std::shared_ptr<TKRVValueFile>& file) {
  std::shared_ptr<SavedLoan> loan;  // its destructor takes the lock, too
  const std::lock_guard lock(state_->lock);
  const auto [first, end] = state_->unsaved.equal_range(pages.front());
  for (auto known = first; known != end && !loan; ++known)
    if (known->second->IsSavedTo(file)) loan = known->second->weak_from_this().lock();
  if (!loan) {
    loan = std::make_shared<SavedLoan>(state_, pages, file);
    state_->unsaved.emplace(pages.front(), loan.get());
  }
  return loan;
}

void TKRVLentPages::SaveBeforeRemoving(int32_t pageNo) noexcept {
  const std::lock_guard lock(state_->lock);
  if (state_->unsaved.empty()) return;
  const auto [first, end] = state_->unsaved.equal_range(pageNo);
  for (auto loan = first; loan != end; ++loan) loan->second->Save();
  state_->unsaved.erase(first, end);
}

void TKRVLentPages::SaveAll() noexcept {
  const std::lock_guard lock(state_->lock);
  for (const auto& [page, loan] : state_->unsaved) loan->Save();
  state_->unsaved.clear();
}

}  // namespace krv
