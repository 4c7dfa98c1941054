// Where details stand beside their master, such as the items of an invoice.
//
// Details begin with the first one when the master comes to another record, and when the program opens it or leads it to
// its first or last one: a report that goes through the masters meets all details of each without calling First. They
// stay where the user is while the master is edited, posted, refreshed or found again.
//
// Two kinds of work lead a master away and back. The details follow it, and return to where they were, unless they have
// moved by themselves since:
// - A handler of the details, such as an AfterPost that opens the invoices anew for the new total. They return when it
//   ends. Until then they are at the first one, as it may add them up.
// - Refresh of a copied list, which begins at its top then. They return when the program finds the record again.
//
// Where handlers of the master move the details, as an AfterScroll does that adds them up, the master has led them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "data_set.h"

namespace krv {

class TDetailPlace {
 public:
  explicit TDetailPlace(TDataSet& details) : details_(details) {}

  // Notes where the master is after a change, also if the details can't follow yet. Returns whether they begin with the
  // first one.
  bool NoteMaster();
  // Runs `show`, which reads the details of the master's record.
  void Follow(const std::function<void()>& show);
  // Runs `work`, such as a handler of the details, which may lead the master away and back.
  void ReturnAfter(const std::function<void()>& work);

  void NoteMove();  // the details have moved
  void NoteLead();  // the master has led them where they are
  // The number of that lead; 0 once they have moved by themselves. A walk that returns to its beginning restores it.
  uint64_t Lead() const { return lead_; }
  void RestoreLead(uint64_t lead) { lead_ = lead; }

 private:
  struct MasterPlace {
    std::vector<TKRVVariant> Values;  // by which the details are found
    TBookmark Record;
    uint64_t Opening = 0, Steps = 0;
  };
  struct Place {
    std::vector<TKRVVariant> MasterValues;
    TBookmark Record;
    bool Bof = false, Eof = false;
  };
  Place Get() const;
  void ReturnTo(const Place& place);

  TDataSet& details_;
  MasterPlace master_;                  // as it was noted last
  std::optional<Place> beforeRefresh_;  // of the master; until it has gone on from `top_`
  TBookmark top_;                       // to which Refresh has led it
  uint64_t leads_ = 1, lead_ = 1;       // how many there were, and Lead()
};

}  // namespace krv
