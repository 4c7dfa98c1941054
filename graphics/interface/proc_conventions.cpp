#include "proc_conventions.h"

#include <cstring>
#include <exception>
#include <new>

#include "zev_client.h"

namespace olm {

OLMRun* CopyForClient(const Run* run) {
  if (!run) return nullptr;
  return static_cast<OLMRun*>(std::memcpy(Allocate(run->byteSize), run, run->byteSize));
}

CZEVError CurrentError() {
  try {
    throw;
  } catch (const CZEVError& failure) {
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
