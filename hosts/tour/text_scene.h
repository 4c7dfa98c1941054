// The frame of the scenes that draw a page of text: starts the libraries, writes the page, and ends
// them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "color_engine.h"
#include "kerjet.h"
#include "raster_page.h"

// Writes Page(find).Draw() to `path`, with the font engine started by `fontFlags`, and prints the
// caption. Returns the scene's exit status.
template <typename Page>
int RunTextScene(const std::string& path, uint32_t fontFlags, const char* caption) try {
  static constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                         [](void* block, void*) { std::free(block); }, nullptr};
  ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
  if (!find || !RegisterColorEngine(find) || !OLMInitialize(find) ||
      !KJInitialize(find, &kMemory, fontFlags, KJScriptRoman)) {
    throw std::runtime_error("the libraries did not start");
  }
  WritePng(path, Page(find).Draw());
  std::printf("%s: %s\n", caption, path.c_str());
  KJTerminate();
  OLMTerminate();
  ZEVTerminate();
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
