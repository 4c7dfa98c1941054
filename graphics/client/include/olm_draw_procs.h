// The graphics manager as a table of plain functions, for clients that would rather not handle
// containers. No exception leaves them: a failure is reported through the binder, and the function
// answers null or OLMNoType. Errors that a port keeps to itself stay there.
//
// Colour spaces and ports are the caller's until they are disposed of.
#pragma once

#include "olm_port_client.h"

namespace ZEV_HIDDEN olm {

using COLMColorSpace = zev::TZEVContainerBase<_t_OLMColorSpaceInterface>;

struct DrawProcs {
  COLMColorSpace* (*NewBaseColorSpace)(int32_t family, void* unused, int32_t hasAlpha);
  int32_t (*GetFamily)(COLMColorSpace* space);
  void (*DisposeColorSpace)(COLMColorSpace* space);

  COLMPort* (*NewWindowPort)(void* window, void* value);
  COLMPort* (*NewBitmapPort)(void* deviceContext, void* unused);
  // The pixels stay the caller's.
  COLMPort* (*NewImagePort)(const OLMDeviceRect* bounds, uint32_t byteWidth, void* pixels,
                            COLMColorSpace* space, int32_t bitsPerPixel, uint32_t encoding);
  void (*NoOperation)();
  void (*DisposePort)(COLMPort* port);
  void* reserved[2];

  void (*NewPath)(COLMPort* port);
  void (*ClosePath)(COLMPort* port);
  void (*MoveTo)(COLMPort* port, float x, float y);
  void (*LineTo)(COLMPort* port, float x, float y);
  void (*CurveTo)(COLMPort* port, float x1, float y1, float x2, float y2, float x3, float y3);
  void (*Clip)(COLMPort* port);
  void (*EOClip)(COLMPort* port);
  void (*Fill)(COLMPort* port);
  void (*Stroke)(COLMPort* port);
  void (*GSave)(COLMPort* port);
  void (*GRestore)(COLMPort* port);
  void (*Concat)(COLMPort* port, const OLMMatrix* matrix);
  void (*Image)(COLMPort* port, const DCImageRecord* image, const OLMMatrix* matrix,
                uint32_t flags);
  void (*SetLineWidth)(COLMPort* port, float width);
  void (*SetLineDash)(COLMPort* port, float phase, int32_t count, const float* dashes);
  void (*SetLineCap)(COLMPort* port, int32_t cap);

  // The next three procs are for raster ports only.
  void (*GRestoreAll)(COLMPort* port);
  void (*InitClip)(COLMPort* port);
  void (*SetMatrix)(COLMPort* port, const OLMMatrix* matrix);

  void (*SetConstantColor)(COLMPort* port, COLMColorSpace* space, const float* values);
  void (*ShowFloat)(COLMPort* port, const OLMFloatTextRun* runs, uint32_t mode);
  COLMPort* (*NewDisplayListPort)();  // records into memory
  void (*PlayDisplayList)(COLMPort* list, COLMPort* target, OLMCommentProc* comments);
};

extern const DrawProcs OLMDrawProcs;

}  // namespace olm
