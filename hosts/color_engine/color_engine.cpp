/*
 * Fetches the binder through the given lookup, then registers each row of the spot color and the
 * profile and transform interfaces, stopping with false at the first refusal.
 */
#include "color_engine.h"

#include "engine_objects.h"

using namespace color_engine;

bool RegisterColorEngine(ZEVGetProcAddress* getProcAddress) {
  _t_ZEV binder;
  if (!FetchZEV(getProcAddress, &binder)) return false;
  std::vector<OfferedInterface> interfaces = SpotColorProcs();
  interfaces.push_back(ProfileAndTransformProcs());
  for (const OfferedInterface& offered : interfaces)
    for (const ProcRow& row : offered.procs)
      if (!binder.ZEVRegisterProcAddress(offered.name, row.method, row.proc, row.address))
        return false;
  return true;
}
