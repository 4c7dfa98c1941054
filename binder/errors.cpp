#include "errors.h"

#include <atomic>
#include <new>

#include "memory.h"
#include "registry.h"

namespace binder {
namespace {

constexpr char kMissingMethod[] = "Missing ZEV Method";
constexpr char kUnknown[] = "Unknown Hovan Error";
constexpr char kOutOfMemory[] = "Out of Memory";

constinit std::atomic<ZEVReportError*> reportError = nullptr;

// Made once, handed out by index; null while the binder is down.
struct CoreErrors {
  ZEVError* missingMethod = nullptr;
  ZEVError* hovan[3] = {};
};
constinit CoreErrors core;

ZEVError* Share(ZEVError* error) {
  if (error) error->references.Add();
  return error;
}

void Drop(ZEVError* error) {
  if (!error || !error->references.Drop()) return;
  if (error->release) error->release(error->info);
  Delete(error);
}

ZEVError* MakeError(const char* message, const char* component, int32_t id) {
  Atom text(message);
  return New<ZEVError>(std::move(text), Atom(component), id, nullptr, nullptr);
}

// ---- Procs ----

ZEVError* ZEVNewErrorProc(const char* message, const char* component, int32_t id, void* info,
                          ZEVDeleteProc* release) {
  return NewError(message, component, id, info, release);
}
ZEVError* ZEVGetCoreErrorProc(int32_t index) { return CoreError(index); }
ZEVError* ZEVErrorAddRefProc(ZEVError* error) { return Share(error); }
void ZEVErrorReleaseProc(ZEVError* error) { Drop(error); }
ZEVStringAtom* ZEVErrorGetMessageProc(ZEVError* error) {
  return error ? error->message.get() : nullptr;
}
ZEVStringAtom* ZEVErrorGetComponentProc(ZEVError* error) {
  return error ? error->component.get() : nullptr;
}
int32_t ZEVErrorGetIDProc(ZEVError* error) { return error ? error->id : 0; }
void* ZEVGetErrorInfoProc(ZEVError* error) { return error ? error->info : nullptr; }

}  // namespace

void Report(const char* text) {
  if (ZEVReportError* callback = reportError.load(std::memory_order_relaxed)) callback(text);
}

void ReportTo(ZEVReportError* callback) { reportError = callback; }

InternalError::InternalError(const InternalError& other) : error_(other.NewReference()) {}

InternalError::~InternalError() { Drop(error_); }

const char* InternalError::what() const noexcept {
  return error_ ? error_->message.Text() : "null Error";
}

ZEVError* InternalError::NewReference() const { return Share(error_); }

ZEVError* NewError(const char* message, const char* component, int32_t id, void* info,
                   ZEVDeleteProc* release) {
  try {
    ZEVError* error = MakeError(message, component, id);
    error->info = info;
    error->release = release;
    Report(error->message.Text());
    return error;
  } catch (...) {
    if (release) release(info);
    return CurrentError();
  }
}

ZEVError* CoreError(int32_t index) {
  if (index != ZEVErrorOutOfMemory && index != ZEVErrorSilent) {
    index = ZEVErrorUnknown;
    Report(kUnknown);
  }
  return Share(core.hovan[index]);
}

void ThrowMissingMethod() { throw InternalError(Share(core.missingMethod)); }

void ThrowNotOffered() { throw InternalError(NewError(kMissingMethod, "ZEV")); }

void ThrowMisuse(const char* message) { throw InternalError(NewError(message, "HVN")); }

void ReportOutOfMemory() { Report(kOutOfMemory); }

void ThrowOutOfMemory() {
  if (!core.hovan[ZEVErrorOutOfMemory]) throw std::bad_alloc();
  throw OutOfMemory(Share(core.hovan[ZEVErrorOutOfMemory]));
}

ZEVError* CurrentError() {
  try {
    throw;
  } catch (const OutOfMemory& failure) {
    ReportOutOfMemory();
    return failure.NewReference();
  } catch (const InternalError& failure) {
    if (ZEVError* error = failure.NewReference()) return error;
  } catch (...) {
  }
  return CoreError(ZEVErrorUnknown);
}

void StartErrors() {
  core.missingMethod = MakeError(kMissingMethod, "ZEV", 0);
  core.hovan[ZEVErrorUnknown] = MakeError(kUnknown, "HVN", 0);
  core.hovan[ZEVErrorOutOfMemory] = MakeError(kOutOfMemory, "HVN", 1);
  core.hovan[ZEVErrorSilent] = MakeError("", "HVN", 2);
}

void StopErrors() {
  const CoreErrors stopped = std::exchange(core, {});
  Drop(stopped.missingMethod);
  for (ZEVError* error : stopped.hovan) Drop(error);
}

bool RegisterErrorInterface() {
  return RegisterInterface("ZEVErrorInterface", {ZEVErrorInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
