// Failures inside the binder are exceptions; at its border they become error objects, or 0 and
// null.
#pragma once

#include <exception>
#include <utility>

#include "atoms.h"
#include "references.h"
#include "zev.h"
#include "zev_errors.h"

struct ZEVError {
  binder::Atom message;
  binder::Atom component;
  int32_t id;
  void* info;
  ZEVDeleteProc* release;
  binder::References references = {};
};

namespace binder {

using zev::HVNException;  // an inconsistency, which clients get as the unknown error

// Hands a text to the host's error callback.
void Report(const char* text);
void ReportTo(ZEVReportError* callback);

// Carries one reference to an error, or none.
class InternalError : public std::exception {
 public:
  explicit InternalError(ZEVError* error) : error_(error) {}  // takes the reference over
  InternalError(const InternalError& other);
  InternalError& operator=(const InternalError&) = delete;
  ~InternalError() override;

  const char* what() const noexcept override;
  ZEVError* NewReference() const;

 private:
  ZEVError* error_;
};

// Makes an error and reports its message. Never null while the binder is up.
ZEVError* NewError(const char* message, const char* component, int32_t id = 0, void* info = nullptr,
                   ZEVDeleteProc* release = nullptr);
ZEVError* CoreError(int32_t index);  // with a new reference; reports the unknown one

[[noreturn]] void ThrowMissingMethod();              // a null argument: the binder's core error
[[noreturn]] void ThrowNotOffered();                 // a method that an object lacks: a fresh error
[[noreturn]] void ThrowMisuse(const char* message);  // a fresh error of component "HVN"
[[noreturn]] void ThrowOutOfMemory();  // std::bad_alloc until the core errors are made

// Exhausted memory is reported at the border, where no lock is held any more: the host's callback
// may use the binder.
struct OutOfMemory : InternalError {
  using InternalError::InternalError;
};
void ReportOutOfMemory();

// Throws the error that a client's callback returned, if any.
inline void Check(ZEVError* error) {
  if (error) throw InternalError(error);
}
template <typename T>
T& Required(T* argument) {
  if (!argument) ThrowMissingMethod();
  return *argument;
}

// ---- The border: every registered proc that can fail runs its body in one of these ----

ZEVError* CurrentError();  // of the exception being handled

template <typename Body>
ZEVError* ErrorOf(Body&& body) noexcept {
  try {
    body();
    return nullptr;
  } catch (...) {
    return CurrentError();
  }
}

template <typename Result, typename Body>
Result ResultOr(Result failure, Body&& body) noexcept {
  try {
    return body();
  } catch (const OutOfMemory&) {
    ReportOutOfMemory();
  } catch (...) {
  }
  return failure;
}

void StartErrors();  // makes the core errors
void StopErrors();
bool RegisterErrorInterface();

}  // namespace binder
