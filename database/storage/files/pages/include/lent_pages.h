// Content of a file that others keep without a copy, as the result of a query does with pictures. It is read from
// the pages when it is wanted: by any thread, without the lock of the database. Before the file gives such a page up,
// or is closed, the content is saved.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "value_file.h"

namespace krv {

class TKRVDiskPageManager;

class TKRVLentPages {
 public:
  explicit TKRVLentPages(TKRVDiskPageManager& pages);
  ~TKRVLentPages() { SaveAll(); }
  TKRVLentPages(const TKRVLentPages&) = delete;

  // Some pages in their order, for as long as this object lives, which may outlive the file.
  class Loan {
   public:
    virtual ~Loan() = default;
    // Calls `take` with the data of each page.
    virtual void Read(const std::function<void(std::span<const std::byte> data)>& take) = 0;
  };
  // The pages are given up together. Their content was committed, and is never changed. It is saved to `file`, and once
  // only: a join may show one picture in each of its rows.
  std::shared_ptr<Loan> Lend(std::span<const int32_t> pages,
                             const std::shared_ptr<TKRVValueFile>& file);

  // Both never fail: who reads what could not be saved learns why.
  void SaveBeforeRemoving(int32_t pageNo) noexcept;
  void SaveAll() noexcept;

 private:
  class SavedLoan;
  struct State;
  const std::shared_ptr<State> state_;  // also of each loan
};

}  // namespace krv
