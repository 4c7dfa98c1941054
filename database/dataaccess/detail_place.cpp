#include "detail_place.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace krv {

namespace {

bool AreSame(const std::vector<TKRVVariant>& values, const std::vector<TKRVVariant>& others) {
  return std::ranges::equal(values, others, IsSameValue);
}

}  // namespace

bool TDetailPlace::NoteMaster() {
  TDataSet& master = *details_.Master();
  MasterPlace now{details_.MasterValues(), master.GetBookmark(), master.opening_, master.steps_};
  const bool hasStepped = now.Steps != master_.Steps;  // as a loop does; a search is no step
  const bool isRefreshed = !hasStepped && now.Opening != master_.Opening;
  if (isRefreshed) {
    beforeRefresh_ = Get();
    top_ = now.Record;
  } else if (hasStepped || lead_ == 0 || master_.Record != top_) {
    beforeRefresh_.reset();
  }
  // A new record has no bookmark before it is stored, and a copied one gets another by Refresh.
  const bool isOther = !isRefreshed && !master_.Record.empty() && now.Record != master_.Record;
  const bool beginsAnew = isOther || (hasStepped && (master.Bof() || master.Eof())) ||
                          !AreSame(now.Values, master_.Values);
  master_ = std::move(now);
  return beginsAnew;
}

void TDetailPlace::NoteMove() {
  const TDataSet* const master = details_.Master();
  lead_ = 0;
  if (master && master->IsInHandler()) NoteLead();
}

void TDetailPlace::NoteLead() { lead_ = ++leads_; }

void TDetailPlace::Follow(const std::function<void()>& show) {
  const std::weak_ptr self = details_.place_;
  const uint64_t stepsBefore = details_.steps_;
  show();
  if (self.expired()) return;                  // a handler has destroyed the details
  if (details_.steps_ == stepsBefore) return;  // they are where they were
  NoteLead();
  if (beforeRefresh_ && !details_.IsInHandler()) ReturnTo(*beforeRefresh_);
}

void TDetailPlace::ReturnAfter(const std::function<void()>& work) {
  TDataSet* const master = details_.Master();
  if (!master || details_.inHand_) return work();
  const auto goBack = [this, place = Get(), leadBefore = lead_,
                       self = std::weak_ptr(details_.place_)] {
    if (!self.expired() && lead_ != 0 && lead_ != leadBefore) ReturnTo(place);
  };
  try {
    master->place_->ReturnAfter(work);
  } catch (...) {
    try {
      goBack();
    } catch (...) {
      // The first exception is the one that matters.
    }
    throw;
  }
  goBack();
}

TDetailPlace::Place TDetailPlace::Get() const {
  return {master_.Values, details_.GetBookmark(), details_.Bof(), details_.Eof()};
}

void TDetailPlace::ReturnTo(const Place& place) {
  TDataSet& details = details_;
  const bool isBack = AreSame(place.MasterValues, master_.Values);
  if (!isBack || details.state_ != dsBrowse || place.Record.empty()) return;
  if (place.Record.size() != details.GetBookmark().size()) return;  // the columns are others now
  const TDataSet::Operation operation(details);
  details.InternalGotoBookmark(place.Record);
  if (!details.Fetch(gmCurrent)) return details.UpdateCursorPos();  // the record is gone
  details.bof_ = place.Bof;
  details.eof_ = place.Eof;
  lead_ = 0;
  details.DataEvent(deDataSetChange);
  // A table has told AfterScroll of the first record. A query hasn't, and its controls are disabled while it runs again.
  // An AfterScroll that leads away from this record, too, would be called without end.
  if (details.disabled_ == 0 && details.HandlersRunning() < 2) details.Notify(details.AfterScroll);
}

}  // namespace krv
