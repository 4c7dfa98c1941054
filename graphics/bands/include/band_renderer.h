// Renders a paint into pixels for a client, band by band within a budget of memory. olm_utils.h
// says what the client receives.
#pragma once

#include "olm_utils.h"
#include "paint_server.h"

namespace olm {

struct BandRequest {
  Ref<PaintServer> paint;
  Ref<ColorSpace> space;
  RectF area;
  uint32_t resolution;
  uint32_t budget;
  int32_t mode;
  void* client;
  OLMBandsEventProc* begin;  // the three may be null
  OLMBandProc* band;
  OLMBandsEventProc* end;
};

enum BandStatus : int32_t {
  kBandsDone = 0,
  kBudgetTooSmall = 1,
  kNothingToRender = 4,  // also for more than 32767 pixels a side
};

// Returns a BandStatus, or the status with which the band procedure stopped.
int32_t RenderImageBands(const BandRequest& request);

}  // namespace olm
