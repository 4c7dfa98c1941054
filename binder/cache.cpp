// One recursive lock guards the cache: the growth callback, a purge and the clients' delete procs
// run under it and may use the cache themselves.
//
// Items whose data may be evicted have a list of their own, so that a purge never looks at those
// that are in use or empty. The purge sorts this list by worth (build time per byte, less for items
// long unused) and evicts the cheapest first. Releasing or marking an item during a purge also
// adjusts the purge's cursor.
//
// The cache has no thread of its own: cached data may belong to the thread that attaches it, as the
// graphics manager's objects do, and a thread wouldn't survive a fork.
//
// An item points to its own cache, so that it can be released after the binder has stopped or
// restarted.

#include "cache.h"

#include <algorithm>
#include <chrono>
#include <list>
#include <mutex>
#include <optional>
#include <utility>

#include "errors.h"
#include "memory.h"
#include "references.h"
#include "registry.h"

namespace binder {
struct Cache;
}

struct ZEVCacheItem {
  using List = std::list<ZEVCacheItem, binder::Allocator<ZEVCacheItem>>;

  explicit ZEVCacheItem(binder::Cache* cache) : cache(cache) {}

  binder::Cache* const cache;
  List::iterator self = {};
  void* data = nullptr;
  ZEVCacheDeleteProc* release = nullptr;
  size_t size = 0;
  int32_t noPurge = 0;   // the data stays while it is not 0
  uint32_t lastUse = 0;  // the cache's count of uses at that time
  float buildTime = 0;
  float score = 0;        // of the last purge
  bool isEnding = false;  // its client can't attach anything any more
  binder::References references = {};

  bool MayGo() const { return data && noPurge == 0; }
};

struct ZEVCachePurge {
  binder::Cache* cache;
  ZEVCacheItem::List::iterator next;
};

namespace binder {

struct Cache {
  ZEVCacheItem::List idle;                 // items whose data may be evicted
  ZEVCacheItem::List items;                // all others
  const ZEVCacheItem* attached = nullptr;  // not evicted: the caller is about to use its data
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

// ---- Purging ----

void Score(ZEVCacheItem& item) {
  const uint32_t age = std::max(item.cache->uses - item.lastUse, 1u);
  item.score = item.buildTime / static_cast<float>(item.size) / static_cast<float>(age);
}

// Puts an item into the list where it belongs now.
void Settle(ZEVCacheItem& item, bool wasIdle) {
  Cache& cache = *item.cache;
  auto& purge = cache.purge;
  const bool isIdle = item.MayGo();
  if (isIdle == wasIdle) return;
  if (!isIdle) {
    if (purge && purge->next == item.self) ++purge->next;
    cache.items.splice(cache.items.begin(), cache.idle, item.self);
  } else if (!purge) {
    cache.idle.splice(cache.idle.begin(), cache.items, item.self);
  } else {  // the rest of the purge stays sorted by score
    Score(item);
    const auto dearer = std::find_if(purge->next, cache.idle.end(),
                                     [&](const auto& other) { return other.score > item.score; });
    cache.idle.splice(dearer, cache.items, item.self);
    if (purge->next == dearer) purge->next = item.self;
  }
}

// Deletes the item's data. The client's delete proc comes last, since it may release the item.
void ThrowAway(ZEVCacheItem& item, bool purged) {
  if (!item.data) return;
  const bool wasIdle = item.MayGo();
  void* data = std::exchange(item.data, nullptr);
  item.cache->total -= std::exchange(item.size, 0);
  item.buildTime = 0;
  Settle(item, wasIdle);
  item.release(data, purged);
}

ZEVCachePurge* StartPurge() {
  std::unique_lock held(lock);
  Cache& purged = Required(cache);
  if (purged.purge) throw HVNException("multiple cache purge objects");
  for (ZEVCacheItem& item : purged.idle) Score(item);
  purged.idle.sort([](const auto& a, const auto& b) { return a.score < b.score; });
  purged.purge = {&purged, purged.idle.begin()};
  held.release();  // stays locked until EndPurge
  return &*purged.purge;
}

bool PurgeNext(ZEVCachePurge& purge) {
  const Cache& cache = *purge.cache;
  if (purge.next != cache.idle.end() && &*purge.next == cache.attached) ++purge.next;
  if (purge.next == cache.idle.end()) return false;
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

void PurgeHere(size_t total) {
  if (total > kTooMuch) PurgeToEnough();
}

// ---- Procs ----

ZEVCacheItem* ZEVCacheNewCacheIDProc() {
  return ResultOr<ZEVCacheItem*>(nullptr, [] {
    ZEVCacheItem::List made;
    made.emplace_front(&Required(cache));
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
  item->references.Add();
}
void ZEVCacheReleaseProc(ZEVCacheItem* item) {
  if (!item) return;
  const Guard guard(lock);
  if (!item->references.Drop()) return;
  item->isEnding = true;
  ThrowAway(*item, false);
  item->cache->items.erase(item->self);
}
void* ZEVCacheAttachProc(ZEVCacheItem* item, void* data, size_t size, ZEVCacheDeleteProc* release,
                         const uint64_t* start) {
  return ResultOr<void*>(nullptr, [&] {
    Required(item);
    if (!data) ThrowMissingMethod();
    if (!release) throw HVNException("invalid null delete proc");
    const Guard guard(lock);
    if (item->isEnding) throw HVNException("the cache item is being deleted");
    if (item->data) return item->data;
    Cache& cache = *item->cache;
    item->data = data;
    item->release = release;
    item->size = std::max<size_t>(size, 1);
    item->lastUse = ++cache.uses;
    item->buildTime = Since(start);
    cache.total += item->size;
    Settle(*item, false);
    const ZEVCacheItem* outer = std::exchange(cache.attached, item);
    if (reportGrowth) reportGrowth(cache.total);
    cache.attached = outer;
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
  const bool wasIdle = item->MayGo();
  ++item->noPurge;
  item->lastUse = ++item->cache->uses;
  Settle(*item, wasIdle);
  if (!item->data && now) *now = Now();
  return item->data;
}
void ZEVCacheMarkPurgeProc(ZEVCacheItem* item) {
  if (!item) return;
  const Guard guard(lock);
  const bool wasIdle = item->MayGo();
  --item->noPurge;
  Settle(*item, wasIdle);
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

void StartCache(ZEVCacheGrowth* growth) {
  cache = New<Cache>();
  reportGrowth = growth ? growth : PurgeHere;
}

void StopCache() {
  Cache* stopped = std::exchange(cache, nullptr);
  if (stopped && stopped->items.empty() && stopped->idle.empty() && !stopped->purge)
    Delete(stopped);
}

bool RegisterCacheInterface() {
  return RegisterInterface("ZEVCacheInterface", {ZEVCacheInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
