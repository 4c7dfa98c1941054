/*
 * Gives the binder's errors the lifetime of C++ exceptions: a CZEVError owns at most one
 * reference, a copy adds its own, and the destructor returns it. The procs come from BinderProcs,
 * so an exception that outlives ZEVClientTerminate can still be released.
 */
#include "binder_procs.h"
#include "zev_errors.h"

namespace ZEV_HIDDEN zev {

CZEVError::CZEVError(int32_t coreError)
    : error_(BinderProcs<_t_ZEVErrorInterface>().GetCoreError(coreError)) {}

CZEVError::CZEVError(const char* message, const char* component, int32_t id, void* info,
                     ZEVDeleteProc* release)
    : error_(BinderProcs<_t_ZEVErrorInterface>().NewError(message, component, id, info, release)) {}

CZEVError::CZEVError(const CZEVError& other) : error_(other.NewReference()) {}

CZEVError::~CZEVError() {
  if (error_) BinderProcs<_t_ZEVErrorInterface>().Release(error_);
}

const char* CZEVError::what() const noexcept {
  // An exception that was moved from has no error left.
  if (!error_) return "Invalid CZEVError";
  return BinderProcs<_t_ZEVStringInterface>().GetCString(
      BinderProcs<_t_ZEVErrorInterface>().GetErrorMessage(error_));
}

ZEVError* CZEVError::NewReference() const {
  return error_ ? BinderProcs<_t_ZEVErrorInterface>().AddRef(error_) : nullptr;
}

void ThrowZEVOutOfMemory() { throw CZEVError(ZEVErrorOutOfMemory); }

void ThrowZEVError(ZEVError* error) { throw CZEVError(error); }

}  // namespace zev
