// A white page in memory, with the graphics manager's raster port that draws on it. The graphics
// manager must be running for as long as the page lives. Failures are std::runtime_error.
#pragma once

#include <cstdint>
#include <vector>

#include "olm.h"
#include "olm_text.h"
#include "png_file.h"

class RasterPage {
 public:
  // Makes an RGB page. Paths and text are anti-aliased, and black at first.
  RasterPage(ZEVGetProcAddress* find, int width, int height);
  RasterPage(const RasterPage&) = delete;
  ~RasterPage();

  ZEVContainer* Port() const { return port_; }
  ZEVContainer* ColorSpace() const { return space_; }
  const _t_OLMPortInterface* operator->() const { return &ports_; }

  // Holds a reference to a new object until the page is destroyed.
  ZEVContainer* Keep(ZEVContainer* object);
  void SetColor(uint32_t rgb);
  void Show(const OLMTextRun& run, uint32_t mode = OLMShowFill);

  uint8_t* Row(int y) const;
  Picture ToPicture() const;

 private:
  RasterPage() = default;

  _t_ZEVContainerInterface containers_{};
  _t_OLMImageInterface images_{};
  _t_OLMNewPaintInterface newPaint_{};
  _t_OLMPortInterface ports_{};
  std::vector<ZEVContainer*> kept_;
  ZEVContainer* space_ = nullptr;
  ZEVContainer* image_ = nullptr;
  ZEVContainer* port_ = nullptr;
};
