// Procs by name: interface, method, and the proc name that stands for one signature of the method.
#pragma once

#include <initializer_list>

#include "atoms.h"
#include "zev.h"
#include "zev_client.h"

namespace binder {

// The get-proc-address that hosts hand around.
ZEVProc LookupProc(const char* interfaceName, const char* method, const char* proc);
ZEVProc FindProc(const Name& interfaceName, const Name& method, const Name& proc);

// False, with the unknown error reported, when the names are taken.
bool AddProc(const char* interfaceName, const char* method, const char* proc, ZEVProc address);

inline bool RegisterInterface(const char* name, std::initializer_list<zev::ProcRow> rows) {
  return zev::RegisterProcs({rows.begin(), rows.size()}, name, AddProc);
}

void StartRegistry(int32_t unregisterCount);
void StopRegistry();
int32_t UnregisterCount();
bool RegisterBaseProcs(ZEVReportError* reportError, bool multiThreaded);

}  // namespace binder
