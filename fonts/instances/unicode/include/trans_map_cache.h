// The transcoding maps of one code page, loaded from its mapping file on first use. A purge frees
// the maps of an unlocked cache, and the next use loads them again.
#pragma once

#include <cstdint>

#include "cache_block.h"
#include "engine_memory.h"
#include "trans_map.h"

namespace kerjet {

class TransMapCache : public KJCacheBlock {
 public:
  struct Maps : Allocated {
    TransMap primary;
    TransMap deprecated;  // empty for most code pages
  };

  explicit TransMapCache(int32_t codePage);

  int32_t CodePage() const { return codePage_; }

  // The maps, valid while the cache is locked. Throws KJUException when the mapping file is
  // missing, now and for the rest of the engine's life, and std::bad_alloc.
  const Maps& Use();

  bool Purge() override;

 private:
  int32_t codePage_;
  bool valid_ = true;
  std::unique_ptr<Maps> maps_;
};

// The code page's cache, locked; empty for a code page that has no map. Throws std::bad_alloc.
Locked<TransMapCache> GetTransMapCache(int32_t codePage);

void DeleteTransMapCaches();

}  // namespace kerjet
