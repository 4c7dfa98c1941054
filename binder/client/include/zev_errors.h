// The binder's errors as exceptions, for the inside of a library.
#pragma once

#include <exception>
#include <utility>

#include "zev.h"

namespace ZEV_HIDDEN zev {

// A failure that only has a text.
class HVNException : public std::exception {
 public:
  // Keeps the pointer: pass a literal.
  explicit HVNException(const char* message) : message_(message) {}
  const char* what() const noexcept override { return message_; }

 private:
  const char* message_;
};

// Carries a binder error and one reference to it.
class CZEVError : public std::exception {
 public:
  // A core error of the binder's (ZEVErrorOutOfMemory, ...).
  explicit CZEVError(int32_t coreError);
  // A new error, which the binder reports to the host.
  CZEVError(const char* message, const char* component, int32_t id = 0, void* info = nullptr,
            ZEVDeleteProc* release = nullptr);
  // An error that a proc returned: its reference is taken over.
  explicit CZEVError(ZEVError* error) : error_(error) {}

  CZEVError(const CZEVError& other);
  CZEVError(CZEVError&& other) noexcept : error_(std::exchange(other.error_, nullptr)) {}
  CZEVError& operator=(CZEVError other) noexcept {
    std::swap(error_, other.error_);
    return *this;
  }
  ~CZEVError() override;

  const char* what() const noexcept override;  // "Invalid CZEVError" without an error

  ZEVError* Error() const { return error_; }  // this exception's reference
  ZEVError* NewReference() const;             // for a caller who releases it

 private:
  ZEVError* error_;
};

[[noreturn]] void ThrowZEVOutOfMemory();
[[noreturn]] void ThrowZEVError(ZEVError* error);  // takes the reference over

// Throws the error that a proc returned, if any.
inline void Check(ZEVError* error) {
  if (error) ThrowZEVError(error);
}

}  // namespace zev
