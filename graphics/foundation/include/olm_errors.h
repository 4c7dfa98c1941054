// Exceptions that the graphics manager throws internally. The procs that clients call turn them
// into errors of the binder.
//
// Besides these: std::bad_alloc for want of memory, CZEVError for errors of the binder's, and
// HVNException for failures that only have a text.
#pragma once

#include "zev_errors.h"

namespace olm {

using zev::CZEVError;
using zev::HVNException;

// Carries the binder's core error 0, whose text reaches the host as the exception is made. Without
// a binder it carries none. `reason`, a literal, says to the host's author what was refused; the
// procs report it as well.
class OLMBaseException : public CZEVError {
 public:
  explicit OLMBaseException(const char* reason = nullptr);
  const char* what() const noexcept override { return reason_ ? reason_ : CZEVError::what(); }
  const char* Reason() const { return reason_; }

 private:
  const char* reason_;
};

// Something that this object or this state does not support.
class OLMInternalException : public OLMBaseException {
 public:
  using OLMBaseException::OLMBaseException;
};

// An argument that makes no sense.
class OLMBadParamException : public OLMBaseException {
 public:
  using OLMBaseException::OLMBaseException;
};

}  // namespace olm
