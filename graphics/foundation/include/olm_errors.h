// What the inside of the graphics manager throws. The procs that clients call turn it into errors.
//
// Besides these: std::bad_alloc for want of memory, CZEVError for errors of the binder's, and
// HVNException for failures that only have a text.
#pragma once

#include "zev_errors.h"

namespace olm {

using zev::CZEVError;
using zev::HVNException;

// Carries the binder's core error 0, whose text reaches the host as the exception is made. Without
// a binder it carries none.
class OLMBaseException : public CZEVError {
 public:
  OLMBaseException();
};

// Something that this object or this state does not support.
class OLMInternalException : public OLMBaseException {};

// An argument that makes no sense.
class OLMBadParamException : public OLMBaseException {};

}  // namespace olm
