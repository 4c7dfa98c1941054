// Many records at a time, forwards in storage order: a page is found once for all its records, and
// those that an index leads to are a sorted list instead of a set.

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "krv_exception.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {

std::optional<size_t> TKRVScan::ReadBatch(std::byte* records, size_t count) {
  if (cursor_.IsIndexSelected() || cursor_.Eof || (isComplete_ && IsCurrent())) return {};
  if (!IsPlanned() || (cursor_.Bof && !isPlanFresh_)) Plan();
  if (!ranges_.empty()) {
    const bool isSingle = ranges_.size() == 1 && ranges_[0].IsSingle();
    // Steps know what to do when records change on the way.
    if (isSingle || (!cursor_.Bof && listedIn_ != table_.Version())) {
      isPlanFresh_ = cursor_.Bof;
      return {};
    }
    if (const auto found = ReadFew(records, count)) return found;
  }
  isPlanFresh_ = false;
  const size_t found =
      ranges_.empty() ? ReadBatchInStorage(records, count) : ReadBatchInList(records, count);
  if (found < count) cursor_.SetBookmark({.RecordID = cursor_.CurrentRecordID, .Eof = true});
  return found;
}

// Whether a few records will do, whichever they are.
bool TKRVScan::WantsAnyFew() const {
  constexpr int64_t kMost = 16;
  return cursor_.Needed && cursor_.Needed->SkipsRepeats && 0 < cursor_.WantedRecords &&
         cursor_.WantedRecords <= kMost;
}

// Who asks only whether there is a record, as EXISTS does, mostly meets one at the beginning of the
// range: then there is no need to list it. The cursor stays before the first record, since whoever
// goes on reading doesn't mind repeats. Nothing when the range has to be listed after all.
std::optional<size_t> TKRVScan::ReadFew(std::byte* records, size_t count) {
  constexpr int64_t kFew = 16, kListedPerRead = 8;  // so many are listed in the time of one read
  if (!WantsAnyFew() || !cursor_.Bof || std::exchange(isFewTried_, true)) return {};
  isPlanFresh_ = true;
  int64_t left = kFew + expected_ / kListedPerRead;
  BindTo(record_.get());
  size_t found = 0;
  for (const AccessPath& range : ranges_) {
    TKRVKeyPath path;
    bool isInside = range.Index->Seek(Session(), range.Low, true, path);
    for (; isInside && left > 0; --left) {
      TKRVBookmark place;
      ReadAt(*range.Index, path, place);
      isInside = range.Index->IsInside(record_.get(), range.High);
      if (!isInside) break;
      bool passes = false;
      try {
        passes = Passes(record_.get());
      } catch (const EKRVException&) {
        // In the storage, enough others may lie before the record whose condition has failed.
        if (isPlanForFew_) PlanAnew();
        return {};
      }
      if (passes) {
        std::memcpy(records + found++ * cursor_.RecordSize(), record_.get(),
                    cursor_.FullRecordSize());
        if (found == count) return found;
      }
      isInside = range.Index->Tree.Next(Session(), path);
    }
    if (isInside) return ReadFewOtherwise(records, count);
  }
  cursor_.SetBookmark({.RecordID = cursor_.CurrentRecordID, .Eof = true});
  return found;
}

// When too many records failed: by another plan, if this one wasn't made for the present values or
// only for a few records. Nothing when the ranges have to be listed.
std::optional<size_t> TKRVScan::ReadFewOtherwise(std::byte* records, size_t count) {
  if (isRepeated_) {
    isFewTried_ = false;
    PlanAnew();
    return ranges_.empty() ? std::nullopt : ReadFew(records, count);
  }
  if (isPlanForFew_) PlanAnew();
  return {};
}

size_t TKRVScan::ReadBatchInStorage(std::byte* records, size_t count) {
  constexpr size_t kMostAhead = 64;
  const size_t stride = cursor_.RecordSize();
  std::array<TKRVBaseExpression*, 3> conditions = {cursor_.filter_.get(), cursor_.sqlFilter_,
                                                   condition_};
  const auto end = std::remove_if(conditions.begin(), conditions.end(), [](const auto* condition) {
    return !condition || condition->IsEmpty();
  });
  const auto passes = [&](const std::byte* record) {
    return std::all_of(conditions.begin(), end,
                       [record](TKRVBaseExpression* condition) {
                         condition->AssignRecordBuffer(record);
                         return condition->IsTrue();
                       }) &&
           (!cursor_.filterCallback_ || table_.AskHandler(cursor_, record));
  };
  size_t found = 0;
  // The more records fail, the more are read ahead.
  for (size_t least = 1; found < count; least = std::min(2 * least, kMostAhead)) {
    const size_t wanted = std::clamp(count - found, least, kMostAhead);
    ahead_.resize(std::max(ahead_.size(), wanted * stride));
    const size_t read = table_.Records->ReadFollowing(Session(), cursor_.GetBookmark(),
                                                      {ahead_.data(), wanted, size_, stride});
    if (read == 0) break;
    const std::byte* record = nullptr;
    for (size_t i = 0; i < read && found < count; ++i) {
      record = ahead_.data() + i * stride;
      if (!passes(record)) continue;
      std::memcpy(records + found++ * stride, record, cursor_.FullRecordSize());
    }
    cursor_.SetBookmark({.RecordID = TKRVRecordID::Read(record + size_)});
  }
  return found;
}

size_t TKRVScan::ReadBatchInList(std::byte* records, size_t count) {
  auto next = listed_.begin();
  if (cursor_.Bof) {
    listed_ = ListRanges();
    listed_.erase(std::ranges::unique(listed_, {}, &TRecordNumber::prefix).begin(), listed_.end());
    listedIn_ = table_.Version();
    next = listed_.begin();
  } else {
    const auto here =
        static_cast<uint64_t>(table_.Records->RecordIDToRecordNo(cursor_.CurrentRecordID));
    next = std::ranges::upper_bound(listed_, here, {}, &TRecordNumber::prefix);
  }
  BindTo(record_.get());
  size_t found = 0;
  for (; found < count && next != listed_.end(); ++next) {
    cursor_.SetBookmark({.RecordID = ReadNumber(static_cast<int64_t>(next->prefix))});
    if (!Passes(record_.get())) continue;
    std::memcpy(records + found++ * cursor_.RecordSize(), record_.get(), cursor_.FullRecordSize());
  }
  return found;
}

}  // namespace krv
