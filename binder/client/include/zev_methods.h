// Cached tables of the methods that containers offer.
//
// Containers published under the same interfaces have the same signature, hence the same methods:
// one table serves them all. When an interface was unregistered somewhere, or the glue has started
// again, the next use of a table refills it in place, so that older holders go on through the new
// procs. Tables are never freed: a holder may outlive the glue, and calls through its table then.
#pragma once

#include <cstddef>
#include <iterator>
#include <span>

#include "zev.h"

namespace ZEV_HIDDEN zev {

// Called when a container lacks a method. Returns a proc to use instead, or null.
using MethodFallback = ZEVProc(ZEVContainer* container, const char* method, const char* proc);

// Looks every method up. Throws CZEVError for a missing one; in the font engine's form the answer
// is false instead. `procs` is changed only when all were found.
bool FetchMethodTable(std::span<const ZEVProcName> names, ZEVContainer* container,
                      MethodFallback* fallback, std::span<ZEVProc> procs);

struct TZEVVTab;

// The tables of one record of methods, one for each signature met so far, the newest first.
struct ZEVVTabList {
  TZEVVTab* first = nullptr;
};

// The record for `container`, as bytes. Throws HVNException "couldn't get signature" for null and
// for a container without interfaces. Null only in the font engine's form.
const void* GetMethodTable(ZEVVTabList& list, std::span<const ZEVProcName> names,
                           ZEVContainer* container, MethodFallback* fallback);

template <typename Methods>
ZEV_HIDDEN constinit inline ZEVVTabList methodTables;

// Specialised, beside the record, for methods that older containers may lack.
template <typename Methods>
inline constexpr MethodFallback* methodFallback = nullptr;

template <typename Methods>
const Methods* GetMethodTable(ZEVContainer* container) {
  static_assert(sizeof(Methods) == std::size(Methods::kProcs) * sizeof(ZEVProc));
  return static_cast<const Methods*>(
      GetMethodTable(methodTables<Methods>, Methods::kProcs, container, methodFallback<Methods>));
}

// Where a container has its primary instance; asked of the binder when the glue starts.
constinit inline ptrdiff_t primaryInstanceOffset = 0;

// The implementation name, signature and instance of a container, read without a call.
inline const ZEVPrimaryInstance& PrimaryInstance(ZEVContainer* container) {
  return *reinterpret_cast<const ZEVPrimaryInstance*>(reinterpret_cast<const char*>(container) +
                                                      primaryInstanceOffset);
}

// The object that a container holds under an implementation name. Get throws the binder's error
// when there is none; Find answers null.
class ZEVStringAtomRef;
void* GetContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation);
void* FindContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation);

}  // namespace zev
