// Shared by the measurements of the graphics manager beside cairo: a clock, the library's procs,
// and a page on either side whose pixels have the same bytes.
#pragma once

#include <cairo/cairo.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "olm.h"

// Microseconds for one call: the best of many short runs, since others use this machine too.
// `prepare` runs before each run and isn't measured.
template <typename Call, typename Prepare = void (*)()>
double Measure(
    Call call, int callsPerRun = 16, Prepare prepare = [] {}) {
  using Clock = std::chrono::steady_clock;
  using Microseconds = std::chrono::duration<double, std::micro>;
  call();
  double best = 1e9;
  const auto end = Clock::now() + std::chrono::milliseconds(40);
  for (int run = 0; run < 3 || Clock::now() < end; ++run) {
    prepare();
    const auto start = Clock::now();
    for (int i = 0; i < callsPerRun; ++i) call();
    best = std::min(best, Microseconds(Clock::now() - start).count() / callsPerRun);
  }
  return best;
}

// The procs of an interface, found by name as clients find them. The first use starts the library.
inline ZEVGetProcAddress* StartedBinder() {
  static ZEVGetProcAddress* const find = [] {
    ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
    if (!OLMInitialize(binder)) std::exit(1);
    return binder;
  }();
  return find;
}
template <typename Procs, typename Result>
Procs ProcsOf(Result (*fetch)(ZEVGetProcAddress*, Procs*)) {
  Procs procs;
  if (!fetch(StartedBinder(), &procs)) std::exit(1);
  return procs;
}

// Holds an object until the program ends.
inline ZEVContainer* Keep(ZEVContainer* handle) {
  if (!handle) std::exit(1);
  ProcsOf(FetchZEVContainerInterface).AddRef(handle);
  return handle;
}

// White squares of 32-bit colour; those with alpha are half clear.
struct Pages {
  explicit Pages(int side, bool hasAlpha = false)
      : surface(cairo_image_surface_create(hasAlpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24,
                                           side, side)),
        context(cairo_create(surface)) {
    const OLMIntRect bounds = {0, 0, side, side};
    const auto space = [](bool alpha) {
      return ProcsOf(FetchOLMNewColorSpaceInterface).NewBaseColorSpace(OLMFamilyRGB, alpha, 0);
    };
    rgb = Keep(space(false));
    image = ProcsOf(FetchOLMNewImageInterface)
                .NewAlloc(space(hasAlpha), &bounds, 32, 0, OLMEncodingReversed, nullptr, nullptr,
                          nullptr, nullptr);
    ZEVError* error = nullptr;
    port = Keep(ProcsOf(FetchOLMNewRasterPortInterface).NewImagePort(image, &error));
    Clear();
  }
  Pages(const Pages&) = delete;
  ~Pages() {
    ProcsOf(FetchZEVContainerInterface).Release(port);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
  }

  bool HasAlpha() const { return cairo_image_surface_get_format(surface) == CAIRO_FORMAT_ARGB32; }

  void Clear() {
    const _t_OLMImageInterface images = ProcsOf(FetchOLMImageInterface);
    const size_t pixels = images.GetBufferSize(image) / 4;
    std::fill_n(static_cast<uint32_t*>(images.PeekBaseAddr(image)), pixels,
                HasAlpha() ? 0x80FFFFFF : 0xFFFFFFFF);
    cairo_surface_flush(surface);
    std::fill_n(reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface)), pixels,
                HasAlpha() ? 0x80808080 : 0xFFFFFFFF);
    cairo_surface_mark_dirty(surface);
  }

  // The mean difference between the two pages, in steps of a colour's byte.
  double Difference() const {
    cairo_surface_flush(surface);
    const _t_OLMImageInterface images = ProcsOf(FetchOLMImageInterface);
    const auto* ours = static_cast<const uint8_t*>(images.PeekBaseAddr(image));
    const uint8_t* theirs = cairo_image_surface_get_data(surface);
    const size_t bytes = images.GetBufferSize(image);
    double sum = 0;
    for (size_t i = 0; i < bytes; ++i) {
      const double alpha = HasAlpha() ? ours[i | 3] / 255.0 : 1;  // cairo's colours are multiplied
      if (i % 4 != 3) sum += std::abs(ours[i] * alpha - theirs[i]);
    }
    return sum / static_cast<double>(bytes / 4 * 3);
  }

  ZEVContainer *rgb, *image, *port;
  cairo_surface_t* surface;
  cairo_t* context;
};

// Report skips rows whose name doesn't contain this text.
inline const char* wantedRows = "";

inline void PrintReportHead() {
  std::printf("%-52s %5s %10s %10s %8s %6s\n", "", "size", "ours us", "cairo us", "faster",
              "apart");
}
// Draws the same on both pages and prints a row: the microseconds of both, how many times as fast
// ours is, and how far the two pictures are apart. Pages with alpha are cleared before each call,
// else they would soon be opaque.
template <typename Ours, typename Theirs>
void Report(const std::string& name, int size, Pages& pages, Ours ours, Theirs theirs) {
  if (name.find(wantedRows) == std::string::npos) return;
  const auto clear = [&] {
    if (pages.HasAlpha()) pages.Clear();
  };
  clear();
  ours();
  theirs();
  const double difference = pages.Difference();
  const int callsPerRun = size > 100 || pages.HasAlpha() ? 1 : 16;
  const double our = Measure(ours, callsPerRun, clear), their = Measure(theirs, callsPerRun, clear);
  std::printf("%-52s %5d %10.2f %10.2f %7.2fx %6.2f\n", name.c_str(), size, our, their, their / our,
              difference);
}
