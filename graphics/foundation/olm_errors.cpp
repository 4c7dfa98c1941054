/*
 * Picks the base error by whether a binder stamp exists, and keeps the reason's pointer uncopied.
 */
#include "olm_errors.h"

#include "zev_client.h"

namespace olm {

OLMBaseException::OLMBaseException(const char* reason)
    : CZEVError(zev::BinderStamp() ? CZEVError(int32_t{0})
                                   : CZEVError(static_cast<ZEVError*>(nullptr))),
      reason_(reason) {}

}  // namespace olm
