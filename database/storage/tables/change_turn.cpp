/*
 * Keeps the list of sessions that have the turn to change, each with its counts of transactions
 * and table locks and the first and last thread it worked on. Take and Release move the counts,
 * and a session leaves the list when both reach zero or EndSession is called, which wakes the
 * waiting line. Await joins that line and EndWait leaves it, so the two belong together.
 */
#include "change_turn.h"

#include <algorithm>

#include "thread_number.h"

namespace krv {
namespace {

constexpr TKRVWaitingLine::Aim kToChange{TKRVWaitingLine::Purpose::Change};

}  // namespace

TKRVChangeTurn::Holder* TKRVChangeTurn::Find(TKRVLockID session) {
  const auto found = std::ranges::find(holders_, session, &Holder::session);
  return found == holders_.end() ? nullptr : &*found;
}

// Another session's hold doesn't count if it has no transaction and last worked on this thread,
// which would otherwise wait for itself. With table locks alone on thread 5, a second session
// passes on thread 5 but not on thread 6.
bool TKRVChangeTurn::IsFree(TKRVLockID session) const {
  return std::ranges::all_of(holders_, [=](const Holder& holder) {
    return holder.session == session ||
           (holder.transactions == 0 && holder.lastThread == ThisThread());
  });
}

bool TKRVChangeTurn::IsInTransactionBesides(TKRVLockID session) const {
  return std::ranges::any_of(holders_, [=](const Holder& holder) {
    return holder.session != session && holder.transactions > 0;
  });
}

bool TKRVChangeTurn::IsOwn(TKRVLockID session) const {
  return std::ranges::any_of(holders_, [=](const Holder& holder) {
    return holder.session == session || holder.lastThread == ThisThread();
  });
}

// A session that has the turn already needn't let others go first.
bool TKRVChangeTurn::IsAnyFirst(TKRVLockID session) const {
  return line_.AreOthersFirst(session, kToChange) &&
         std::ranges::find(holders_, session, &Holder::session) == holders_.end();
}

void TKRVChangeTurn::Take(TKRVLockID session, Use use) {
  // Nothing is recorded then, so a later Release finds no holder and does nothing.
  if (!isNeeded_) return;
  const int thread = ThisThread();
  Holder* holder = Find(session);
  if (!holder) holder = &holders_.emplace_back(Holder{session, thread, thread});
  holder->lastThread = thread;
  ++(use == Use::Transaction ? holder->transactions : holder->tableLocks);
}

void TKRVChangeTurn::Release(TKRVLockID session, Use use) {
  Holder* const holder = Find(session);
  if (!holder) return;
  int& count = use == Use::Transaction ? holder->transactions : holder->tableLocks;
  if (count > 0) --count;
  if (holder->transactions + holder->tableLocks == 0) EndSession(session);
}

void TKRVChangeTurn::EndSession(TKRVLockID session) {
  if (std::erase_if(holders_, [=](const Holder& holder) { return holder.session == session; }) > 0)
    line_.Wake(kToChange);
}

void TKRVChangeTurn::NoteWork(TKRVLockID session) {
  if (Holder* const holder = Find(session)) holder->lastThread = ThisThread();
}

TKRVThreadWaits::Answer TKRVChangeTurn::Await(TKRVLockID session) {
  line_.Join(session, kToChange);
  std::vector<TKRVHolder> holders;
  // The session's own hold is left out, or it would wait for itself.
  for (const Holder& holder : holders_)
    if (holder.session != session)
      holders.push_back({.first = holder.firstThread, .last = holder.lastThread});
  return TKRVThreadWaits::Await(TKRVWaitOrder::Kind::Change, std::move(holders));
}

void TKRVChangeTurn::EndWait(TKRVLockID session) {
  line_.Leave(session, kToChange);
  TKRVThreadWaits::End();
}

}  // namespace krv
