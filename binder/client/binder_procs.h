// What the sources of the glue ask of one another.
#pragma once

#include "zev_client.h"
#include "zev_errors.h"

namespace zev {

ClientForm CurrentClientForm();

// The binder's interfaces, which the glue needs and which outlast it.
template <typename Procs>
const Procs& BinderProcs() {
  const Procs* procs = GetInterfaceProcs<Procs>();
  if (!procs) throw HVNException("the binder is not there");
  return *procs;
}

}  // namespace zev
