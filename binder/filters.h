// Chains through which bytes are written: filters, and a data sink at the end.
#pragma once

namespace binder {

bool RegisterFilterInterface();

}  // namespace binder
