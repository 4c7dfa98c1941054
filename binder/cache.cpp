// One recursive lock guards the cache: the growth callback, a purge and the clients' delete procs
// run under it and may use the cache themselves.
//
// A purge sorts the items by their worth (build time per byte, less for those long unused) and
// evicts the cheapest first. Releasing or marking an item during a purge also adjusts the purge's
// cursor.
//
// An item points to its own cache, so that it can be released after the binder has stopped or
// restarted.

#include "cache.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <list>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

#include "errors.h"
#include "memory.h"
#include "registry.h"

namespace binder {
struct Cache;
}

struct ZEVCacheItem {
  using List = std::list<ZEVCacheItem, binder::Allocator<ZEVCacheItem>>;

  binder::Cache* cache;
  List::iterator self = {};
  int32_t references = 1;
  void* data = nullptr;
  ZEVCacheDeleteProc* release = nullptr;
  size_t size = 0;
  int32_t noPurge = 0;   // the data stays while it is not 0
  uint32_t lastUse = 0;  // the cache's count of uses at that time
  float buildTime = 0;
  float score = 0;  // of the last purge
};

struct ZEVCachePurge {
  binder::Cache* cache;
  ZEVCacheItem::List::iterator next;
};

namespace binder {

struct Cache {
  ZEVCacheItem::List items;
  size_t total = 0;
  uint32_t uses = 0;
  // The purge in progress, if any; its thread holds the lock. It is stored here because a purge may
  // start when no memory is left.
  std::optional<ZEVCachePurge> purge;
};

namespace {

constexpr size_t kTooMuch = 2000000;
constexpr size_t kEnough = 1500000;

constinit std::recursive_mutex lock;
constinit Cache* cache = nullptr;  // null while the binder is down
constinit ZEVCacheGrowth* reportGrowth = nullptr;

using Guard = std::lock_guard<std::recursive_mutex>;

uint64_t Now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

float Since(const uint64_t* start) { return start ? static_cast<float>(Now() - *start) : 0; }

// The client's proc comes last, since it may release the item.
void ThrowAway(ZEVCacheItem& item, bool purged) {
  void* data = std::exchange(item.data, nullptr);
  if (!data) return;
  item.cache->total -= std::exchange(item.size, 0);
  item.buildTime = 0;
  item.release(data, purged);
}

// ---- Purging ----

ZEVCachePurge* StartPurge() {
  std::unique_lock held(lock);
  Cache& purged = Required(cache);
  if (purged.purge) throw HVNException("multiple cache purge objects");
  for (ZEVCacheItem& item : purged.items) {
    const uint32_t age = std::max(purged.uses - item.lastUse, 1u);
    item.score = item.data
                     ? item.buildTime / static_cast<float>(item.size) / static_cast<float>(age)
                     : std::numeric_limits<float>::max();
  }
  purged.items.sort([](const auto& a, const auto& b) { return a.score < b.score; });
  purged.purge = {&purged, purged.items.begin()};
  held.release();  // until EndPurge
  return &*purged.purge;
}

bool PurgeNext(ZEVCachePurge& purge) {
  const auto end = purge.cache->items.end();
  while (purge.next != end && (purge.next->noPurge != 0 || !purge.next->data)) ++purge.next;
  if (purge.next == end) return false;
  ThrowAway(*purge.next, true);
  return true;
}

void EndPurge(ZEVCachePurge* purge) {
  purge->cache->purge.reset();
  lock.unlock();
}

void PurgeToEnough() {
  ResultOr(false, [] {
    ZEVCachePurge* purge = StartPurge();
    while (purge->cache->total > kEnough && PurgeNext(*purge)) {
    }
    EndPurge(purge);
    return true;
  });
}

// One thread at a time; `busy` is guarded by the lock of the cache, which the thread holds from its
// purge to its end, so that no growth goes unseen in between.
struct Purger {
  std::thread thread;
  bool busy = false;

  void Start() {
    if (busy) return;  // it waits for the lock, and will see the new total
    Join();
    busy = true;
    thread = std::thread([this] {
      const Guard guard(lock);
      PurgeToEnough();
      busy = false;
    });
  }
  void Join() {
    if (thread.joinable()) thread.join();
  }
  ~Purger() { Join(); }
};
Purger purger;

void PurgeHere(size_t total) {
  if (total > kTooMuch) PurgeToEnough();
}

void PurgeOnThread(size_t total) {
  if (total <= kTooMuch) return;
  try {
    purger.Start();
  } catch (const std::system_error&) {  // no thread to be had
    purger.busy = false;
    PurgeToEnough();
  }
}

// ---- Procs ----

ZEVCacheItem* ZEVCacheNewCacheIDProc() {
  return ResultOr<ZEVCacheItem*>(nullptr, [] {
    ZEVCacheItem::List made;
    made.push_front({.cache = &Required(cache)});
    ZEVCacheItem& item = made.front();
    item.self = made.begin();
    const Guard guard(lock);
    cache->items.splice(cache->items.begin(), made);
    return &item;
  });
}
void ZEVCacheAddRefProc(ZEVCacheItem* item) {
  if (!item) return;
  const Guard guard(lock);
  ++item->references;
}
void ZEVCacheReleaseProc(ZEVCacheItem* item) {
  if (!item) return;
  const Guard guard(lock);
  if (--item->references != 0) return;
  ThrowAway(*item, false);
  if (auto& purge = item->cache->purge; purge && purge->next == item->self) ++purge->next;
  item->cache->items.erase(item->self);
}
void* ZEVCacheAttachProc(ZEVCacheItem* item, void* data, size_t size, ZEVCacheDeleteProc* release,
                         const uint64_t* start) {
  return ResultOr<void*>(nullptr, [&] {
    Required(item);
    if (!data) ThrowMissingMethod();
    if (!release) throw HVNException("invalid null delete proc");
    const Guard guard(lock);
    if (item->data) return item->data;
    item->data = data;
    item->release = release;
    item->size = std::max<size_t>(size, 1);
    item->lastUse = ++item->cache->uses;
    item->buildTime = Since(start);
    item->cache->total += item->size;
    // The caller is about to use what it attached: it must not go at once.
    ++item->noPurge;
    if (reportGrowth) reportGrowth(item->cache->total);
    --item->noPurge;
    return data;
  });
}
void ZEVCacheAddProc(ZEVCacheItem* item, size_t size, const uint64_t* start) {
  if (!item) return;
  const Guard guard(lock);
  if (!item->data) return;
  item->size += size;
  item->cache->total += size;
  item->buildTime += Since(start);
}
void* ZEVCacheMarkNoPurgeProc(ZEVCacheItem* item, uint64_t* now) {
  if (!item) return nullptr;
  const Guard guard(lock);
  ++item->noPurge;
  item->lastUse = ++item->cache->uses;
  if (!item->data && now) *now = Now();
  return item->data;
}
void ZEVCacheMarkPurgeProc(ZEVCacheItem* item) {
  if (!item) return;
  const Guard guard(lock);
  if (--item->noPurge != 0) return;
  auto& purge = item->cache->purge;
  if (purge && purge->next != item->cache->items.end() && purge->next->score > item->score)
    purge->next = item->self;
}
uint32_t ZEVCacheGetCacheTimeProc(uint64_t* now) {
  *now = Now();
  return static_cast<uint32_t>(*now);
}
size_t ZEVCurrentCacheSizeProc() {
  const Guard guard(lock);
  return cache ? cache->total : 0;
}
ZEVCachePurge* ZEVCacheNewCachePurgeProc() { return ResultOr<ZEVCachePurge*>(nullptr, StartPurge); }
int32_t ZEVCachePurgeNextBlockProc(ZEVCachePurge* purge) { return purge && PurgeNext(*purge); }
void ZEVCacheDeleteCachePurgeProc(ZEVCachePurge* purge) {
  if (purge) EndPurge(purge);
}

}  // namespace

void StartCache(ZEVCacheGrowth* growth, bool multiThreaded) {
  cache = New<Cache>();
  reportGrowth = growth ? growth : multiThreaded ? PurgeOnThread : PurgeHere;
}

void StopCache() {
  purger.Join();
  Cache* stopped = std::exchange(cache, nullptr);
  if (stopped && stopped->items.empty()) Delete(stopped);
}

bool RegisterCacheInterface() {
  return RegisterInterface("ZEVCacheInterface", {ZEVCacheInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
