/*
 * Copies runs into memory that clients can free, and turns the exception being handled into an
 * error value, a report to the host or an error kept by a port. The error functions rethrow that
 * exception to sort it by type; with none in flight, the rethrow would end the process. Both Store
 * functions get their error from CurrentError, while ReportCurrentError sorts for itself.
 */
#include "proc_conventions.h"

#include <cstring>
#include <exception>
#include <new>

#include "zev_client.h"

namespace olm {

// The mark lies behind the run in the same block, so that clients may also free the block through
// the binder.
OLMRun* CopyForClient(const Run* run) {
  if (!run) return nullptr;
  const MemoryMark mark;
  auto* copy = static_cast<std::byte*>(Allocate(run->byteSize + sizeof mark));
  std::memcpy(copy, run, run->byteSize);
  std::memcpy(copy + run->byteSize, &mark, sizeof mark);
  return reinterpret_cast<OLMRun*>(copy);
}

void ReleaseClientRun(OLMRun* run) {
  if (!run) return;
  const Run& copy = *reinterpret_cast<Run*>(run);
  MemoryMark mark;
  // Copied out rather than read in place, since a run of any byteSize may leave the mark
  // unaligned.
  std::memcpy(&mark, copy.Bytes() + copy.byteSize, sizeof mark);
  if (mark.IsCurrent()) Free(run);
}

CZEVError CurrentError() {
  try {
    throw;
  } catch (const OLMBaseException& failure) {
    if (failure.Reason()) zev::ZEVClientReportError(failure.Reason());
    return failure;
  } catch (const CZEVError& failure) {
    // The order of the clauses matters from here on: std::bad_alloc is a std::exception and must
    // be caught before it.
    return failure;
  } catch (const std::bad_alloc&) {
    return CZEVError(ZEVErrorOutOfMemory);
  } catch (const std::exception& failure) {
    return CZEVError(failure.what(), "HVN");
  } catch (...) {
    return CZEVError(ZEVErrorUnknown);
  }
}

void ReportCurrentError() {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    zev::ZEVClientReportError(CZEVError(ZEVErrorOutOfMemory).what());
  } catch (const std::exception& failure) {
    zev::ZEVClientReportError(failure.what());
  } catch (...) {
    zev::ZEVClientReportError("unknown ZEV error");
  }
}

void StoreCurrentError(BasePort* port) {
  const CZEVError error = CurrentError();
  if (port) port->RecordError(error);
}

ZEVError* StoreAndReturnCurrentError(BasePort* port) {
  const CZEVError error = CurrentError();
  if (port) port->RecordError(error);
  return error.NewReference();
}

}  // namespace olm
