// What the measurements of the graphics manager beside cairo share: a clock, the library's procs,
// and a page on either side whose pixels have the same bytes.
#pragma once

#include <cairo/cairo.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "olm.h"

// Microseconds for one call: the best of many short runs, since others use this machine too.
template <typename Call>
double Measure(Call call, int callsPerRun = 16) {
  using Clock = std::chrono::steady_clock;
  using Microseconds = std::chrono::duration<double, std::micro>;
  call();
  double best = 1e9;
  const auto end = Clock::now() + std::chrono::milliseconds(40);
  for (int run = 0; run < 3 || Clock::now() < end; ++run) {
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

// White squares of 32-bit colour.
struct Pages {
  explicit Pages(int side)
      : surface(cairo_image_surface_create(CAIRO_FORMAT_RGB24, side, side)),
        context(cairo_create(surface)) {
    const OLMIntRect bounds = {0, 0, side, side};
    rgb = Keep(ProcsOf(FetchOLMNewColorSpaceInterface).NewBaseColorSpace(OLMFamilyRGB, 0, 0));
    image =
        ProcsOf(FetchOLMNewImageInterface)
            .NewAlloc(rgb, &bounds, 32, 0, OLMEncodingReversed, nullptr, nullptr, nullptr, nullptr);
    ZEVError* error = nullptr;
    port = Keep(ProcsOf(FetchOLMNewRasterPortInterface).NewImagePort(image, &error));
    ProcsOf(FetchOLMImageInterface).InitBuffer(image, 255);
    cairo_set_source_rgb(context, 1, 1, 1);
    cairo_paint(context);
  }
  Pages(const Pages&) = delete;
  ~Pages() {
    ProcsOf(FetchZEVContainerInterface).Release(port);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
  }

  // The mean difference between the two, in steps of a colour's byte.
  double Difference() const {
    cairo_surface_flush(surface);
    const _t_OLMImageInterface images = ProcsOf(FetchOLMImageInterface);
    const auto* ours = static_cast<const uint8_t*>(images.PeekBaseAddr(image));
    const uint8_t* theirs = cairo_image_surface_get_data(surface);
    const size_t bytes = images.GetBufferSize(image);
    double sum = 0;
    for (size_t i = 0; i < bytes; ++i)
      if (i % 4 != 3) sum += std::abs(ours[i] - theirs[i]);
    return sum / static_cast<double>(bytes / 4 * 3);
  }

  ZEVContainer *rgb, *image, *port;
  cairo_surface_t* surface;
  cairo_t* context;
};
