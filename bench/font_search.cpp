// The time to find a substitute among 500 fonts whose names are known: by the default policy, by
// PANOSE number, and as a faux font. The fonts are copies of the installed ones under new names.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "kerjet.h"

namespace {

constexpr size_t kFontCount = 500;
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};
ZEVGetProcAddress* const binder = ZEVInitialize(nullptr, nullptr, nullptr);

KJFontContext* ContextOfManyFonts() {
  KJFontContext* context = KJCreateFontContext();
  std::vector<KJFontDict*> installed;
  for (int32_t i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context, "familyname", i); ++i) {
    for (int32_t k = 0; KJFontDict* font = KJGetIndexedFont(context, group, k); ++k) {
      installed.push_back(font);
    }
  }
  if (installed.empty()) std::abort();
  for (size_t i = installed.size(); i < kFontCount; ++i) {
    KJDefKeyVal(KJShallowCopyFont(context, installed[i % installed.size()]), "fontname",
                ("Copy" + std::to_string(i)).c_str());
  }
  return context;
}

// The first search, which may read font files, is reported apart.
void Search(benchmark::State& state, const KJPanoseRequest* panose, const KJFauxInfo* fauxInfo) {
  if (!KJInitialize(binder, &kMemory, 0, KJScriptRoman)) std::abort();
  KJFontContext* context = ContextOfManyFonts();
  KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyType1, panose, fauxInfo,
                         nullptr,         nullptr};
  const auto search = [&] {
    KJFontDict* font = KJFindOrFauxFont(context, "Missing-Regular", nullptr, &param, nullptr);
    if (!font) std::abort();
    if (KJGetShadowFont(font)) KJDeleteFont(context, font);
  };
  const std::clock_t start = std::clock();
  search();
  state.counters["first_ms"] = 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC;
  for (auto _ : state) search();
  KJTerminate();
}

constexpr uint8_t kPanose[] = {2, 11, 6, 4, 2, 2, 2, 2, 2, 4};
constexpr KJPanoseRequest kRequest = {kPanose, 90};
constexpr KJFauxInfo kSerif = {KJFauxSerif, 80,      700, 450, 0, 0,
                               nullptr,     nullptr, {},  0,   0, nullptr};

BENCHMARK_CAPTURE(Search, Default, nullptr, nullptr)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Search, Panose, &kRequest, nullptr)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Search, Faux, nullptr, &kSerif)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
