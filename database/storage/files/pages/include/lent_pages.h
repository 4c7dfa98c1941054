// Content of a file that others keep without a copy, as the result of a query does with pictures. It is read from
// the pages when it is wanted: by any thread, without the lock of the database.
//
// A program that writes the file alone saves the content before it gives such a page up. All others show by locks which
// pages they have lent (lent_page_locks.h). A commit that gives one of these up leaves it as it is, and lists it in the
// file (page_uses.cpp): whoever stores something when nobody reads it any more takes it. When the file is closed, the
// content is saved.
//
// An older program knows nothing of that, and may overwrite such a page. Whoever reads the content then gets an error:
// each page has a change counter, drawn by lot when the value was written, and is checked after it was read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "value_file.h"

namespace krv {

class TKRVDiskPageManager;
class TKRVLentPageLocks;

class TKRVLentPages {
 public:
  // `locks` unless this program writes the file alone.
  TKRVLentPages(TKRVDiskPageManager& pages, TKRVLentPageLocks* locks);
  ~TKRVLentPages() { SaveAll(); }
  TKRVLentPages(const TKRVLentPages&) = delete;

  // Some pages in their order, for as long as this object lives, which may outlive the file.
  class Loan {
   public:
    virtual ~Loan() = default;
    // Calls `take` with the data of each page. What it got is worth nothing if this fails in the end.
    virtual void Read(const std::function<void(std::span<const std::byte> data)>& take) = 0;
  };
  // The pages are given up together, with those that list them. Their content was committed, and is never changed. If it has to be saved, then to
  // `file`, and once only: a join may show one picture in each of its rows. Null where the caller has to copy it.
  std::shared_ptr<Loan> Lend(std::span<const int32_t> pages, std::span<const int32_t> listPages,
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
