// Lends the pages of large values, so that the result of a query needn't copy its pictures, for example. The content is
// read from the pages when it is wanted: by any thread, without the lock of the database.
//
// A program that writes the file alone saves the content elsewhere before it frees such a page. All others show by
// locks which pages they have lent (lent_page_locks.h). A commit that deletes a lent value leaves its pages as they
// are, and lists them in the file as given up (page_uses.cpp). When nobody reads them any more, the next program that
// needs room frees them. When the file is closed, the content is saved.
//
// An older program doesn't look at these locks, and may overwrite such a page. Reading the content then fails: each
// page has a change counter, a random number from when the value was written, which is checked after the page was read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "value_file.h"

namespace krv {

class TKRVLentPageLocks;
class TKRVStoredPages;

class TKRVLentPages {
 public:
  // `locks` unless this program writes the file alone.
  TKRVLentPages(const TKRVStoredPages& pages, TKRVLentPageLocks* locks);
  ~TKRVLentPages() { SaveAll(); }
  TKRVLentPages(const TKRVLentPages&) = delete;

  // The content of some pages, in their order. It can be read as long as this object lives, even
  // when the file is closed.
  class Loan {
   public:
    virtual ~Loan() = default;
    // Calls `take` with the data of each page. If this throws, what `take` got is invalid.
    virtual void Read(const std::function<void(std::span<const std::byte> data)>& take) = 0;
  };
  // Lends `pages`, whose content was committed, and is never changed. They are freed together, with the `listPages`
  // that list them. If the content has to be saved, it goes to `file`, and only once: a join may show one picture in
  // each of its rows. Null where the caller has to copy the content.
  std::shared_ptr<Loan> Lend(std::span<const int32_t> pages, std::span<const int32_t> listPages,
                             const std::shared_ptr<TKRVValueFile>& file);

  // Neither SaveBeforeRemoving nor SaveAll fails: if content can't be saved, reading it throws the
  // reason.
  void SaveBeforeRemoving(int32_t pageNo) noexcept;
  void SaveAll() noexcept;

 private:
  class SavedLoan;
  struct State;
  const std::shared_ptr<State> state_;  // shared with each loan
};

}  // namespace krv
