// While a WorkingSet lives, a purge keeps all cache blocks that have been used since it was made.
// Make one around a loop that uses the same blocks in each round: a host that purges whenever the
// engine asks for memory would otherwise have them made anew every time.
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
