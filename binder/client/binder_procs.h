// Declarations shared by the client glue's source files.
#pragma once

#include "zev_client.h"
#include "zev_errors.h"

namespace ZEV_HIDDEN zev {

ClientForm CurrentClientForm();

// The binder's own interfaces, whose procs stay valid after the glue has terminated.
template <typename Procs>
const Procs& BinderProcs() {
  const Procs* procs = GetInterfaceProcs<Procs>();
  if (!procs) throw HVNException("the binder is not there");
  return *procs;
}

}  // namespace zev
