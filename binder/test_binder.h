// The binder as a host sees it, for tests: started, with what it reported at hand.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "zev.h"

namespace binder {

inline std::vector<std::string> reports;
inline void Record(const char* text) { reports.push_back(text); }

// A host's heap: counts what it gives, and takes everything back in the end.
struct HostHeap {
  HostHeap() { taken = returned = 0; }
  ~HostHeap() {
    for (void* block : blocks) std::free(block);
    blocks.clear();
  }
  static void* Allocate(size_t size) {
    ++taken;
    return *blocks.insert(std::malloc(size)).first;
  }
  static void Free(void* block) {
    ++returned;
    EXPECT_EQ(blocks.erase(block), 1u);
    std::free(block);
  }
  static inline int taken, returned;
  static inline std::set<void*> blocks;
};

template <typename Procs>
Procs Fetch(ZEVGetProcAddress* find) {
  Procs procs{};
  ZEVProc found[std::size(Procs::kProcs)];
  for (size_t i = 0; i < std::size(found); ++i) {
    const ZEVProcName& name = Procs::kProcs[i];
    found[i] = find(Procs::kInterface, name.method, name.proc);
    EXPECT_TRUE(found[i]) << name.proc;
  }
  std::memcpy(&procs, found, sizeof procs);
  return procs;
}

class BinderTest : public testing::Test {
 protected:
  BinderTest() { reports.clear(); }
  ~BinderTest() override {
    ZEVTerminate();
    EXPECT_EQ(ZEVGetGetProcAddress(), nullptr);
    EXPECT_EQ(reports, std::vector<std::string>{}) << "not expected by the test";
  }

  // An earlier version of a method.
  template <typename Proc>
  Proc* Find(const char* interfaceName, const char* method, const char* proc) {
    return reinterpret_cast<Proc*>(find(interfaceName, method, proc));
  }

  // The reports since the last call.
  std::vector<std::string> Reports() { return std::exchange(reports, {}); }

  // The message of an error, which is released; "" for none.
  std::string MessageOf(ZEVError* error) {
    if (!error) return "";
    const std::string message = strings.GetCString(errors.GetErrorMessage(error));
    errors.Release(error);
    return message;
  }

  ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, Record);
  _t_ZEV base = Fetch<_t_ZEV>(find);
  _t_ZEVErrorInterface errors = Fetch<_t_ZEVErrorInterface>(find);
  _t_ZEVStringInterface strings = Fetch<_t_ZEVStringInterface>(find);
  _t_ZEVContainerInterface containers = Fetch<_t_ZEVContainerInterface>(find);
};

}  // namespace binder
