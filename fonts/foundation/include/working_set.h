// While a WorkingSet lives, a purge keeps all cache blocks that have been used since it was made.
// It is for loops that use the same blocks in each round: a host that purges whenever the engine
// asks for memory would have them made anew every time.
#pragma once

#include <cstdint>

namespace kerjet {

class WorkingSet {
 public:
  WorkingSet();
  WorkingSet(const WorkingSet&) = delete;
  ~WorkingSet();

 private:
  const int64_t outerStart_;
};

}  // namespace kerjet
