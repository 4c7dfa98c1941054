// The cost of the binder's services: looking procs up, counting references, small blocks of memory;
// on one thread and on eight.

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>

#include "zev.h"

namespace {

// Times single services of the library with Google Benchmark. The proc finder and the interface
// tables are set up before main, in the order they stand here, since every fetch goes through the
// finder. The benchmarks share the tables, also from eight threads at once, while each thread
// makes its own objects, atoms and blocks.
ZEVGetProcAddress* const find = ZEVInitialize(nullptr, nullptr, nullptr);

template <typename Procs>
Procs Fetch(int (*fetch)(ZEVGetProcAddress*, Procs*)) {
  Procs procs;
  if (!fetch(find, &procs)) std::abort();
  return procs;
}
const auto memory = Fetch(FetchZEVMemoryInterface);
const auto containers = Fetch(FetchZEVContainerInterface);
const auto strings = Fetch(FetchZEVStringInterface);
const auto streams = Fetch(FetchZEVStreamFactoryInterface);
const auto stream = Fetch(FetchZEVSimpleStreamInterface);

void LookUp(benchmark::State& state, const char* proc) {
  for (auto _ : state) benchmark::DoNotOptimize(find("ZEVContainerInterface", "GetMethod", proc));
}
BENCHMARK_CAPTURE(LookUp, Registered, "ZEVGetMethodV3Proc")->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(LookUp, Unknown, "ZEVGetMethodV9Proc")->Threads(1)->Threads(8);

void AddRefAndRelease(benchmark::State& state) {
  ZEVContainer* container = nullptr;
  containers.NewContainer(&container);
  // This reference outlasts the loop, so no Release inside the loop drops the last one.
  containers.AddRef(container);
  for (auto _ : state) {
    containers.AddRef(container);
    containers.Release(container);
  }
  containers.Release(container);
}
BENCHMARK(AddRefAndRelease);

// For comparison: the two atomic operations alone.
void TwoAtomics(benchmark::State& state) {
  // Starting at 1, the count goes to 2 and back and never reaches zero.
  std::atomic<int32_t> count = 1;
  for (auto _ : state) {
    count.fetch_add(1, std::memory_order_relaxed);
    benchmark::DoNotOptimize(count.fetch_sub(1, std::memory_order_acq_rel));
  }
}
BENCHMARK(TwoAtomics);

void NewObject(benchmark::State& state) {
  ZEVStringAtom* name = strings.NewStringAtom("Bench");
  for (auto _ : state) {
    ZEVContainer* container = nullptr;
    containers.NewFullContainer(&container, &state, name, nullptr, name);
    containers.Release(container);
  }
}
BENCHMARK(NewObject)->Threads(1)->Threads(8);

void AllocateAndFree(benchmark::State& state) {
  for (auto _ : state) memory.Free(memory.Alloc(state.range(0)));
}
BENCHMARK(AllocateAndFree)->Arg(40)->Arg(1000)->Threads(1)->Threads(8);

// Blocks of many sizes that live for a while.
void AllocateAMix(benchmark::State& state) {
  // Slots start as null, so Free must accept null until a slot has been filled.
  void* blocks[1024] = {};
  uint32_t random = 1;
  for (auto _ : state) {
    random = random * 1664525 + 1013904223;
    // The top ten bits choose one of 1024 slots, and bits 12 to 19 a size from 0 to 255. The first
    // step gives 1015568748: slot 242, 133 bytes.
    void*& block = blocks[random >> 22];
    memory.Free(block);
    block = memory.Alloc(random >> 12 & 255);
  }
  for (void* block : blocks) memory.Free(block);
}
BENCHMARK(AllocateAMix)->Threads(1)->Threads(8);

void Atom(benchmark::State& state) {
  ZEVStringAtom* name = strings.NewStringAtom("OLMPortInterface");
  for (auto _ : state) strings.DeleteStringAtom(strings.NewStringAtom("OLMPortInterface"));
  strings.DeleteStringAtom(name);
}
BENCHMARK(Atom)->Threads(1)->Threads(8);

void WriteToMemoryStream(benchmark::State& state) {
  const char bytes[4096] = {};
  const auto length = static_cast<uint32_t>(state.range(0));
  // Each pass counts as 10000 iterations, one per write, so making and releasing the stream is
  // spread over them, and iterations times length is the number of bytes written.
  while (state.KeepRunningBatch(10000)) {
    ZEVContainer* written = nullptr;
    streams.NewPositionableMemoryStream(&written);
    for (int i = 0; i < 10000; ++i) stream.Write(written, bytes, length);
    containers.Release(written);
  }
  state.SetBytesProcessed(state.iterations() * length);
}
BENCHMARK(WriteToMemoryStream)->Arg(4)->Arg(4096);

}  // namespace

BENCHMARK_MAIN();
