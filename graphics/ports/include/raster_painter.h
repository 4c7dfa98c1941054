// The run painter: the one way by which a raster port puts colour on a device.
#pragma once

#include <cstdint>

#include "blend.h"
#include "linearization_table.h"
#include "olm.h"
#include "raster_device.h"
#include "raster_paint.h"
#include "run_buffer.h"

namespace olm {

// A table of 256 bytes for each component, or null.
class CTransfer : public Allocated {
 public:
  CTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third, Ref<Function> fourth);

  void AddRef() { ++references_; }
  void Release() {
    if (--references_ <= 0) delete this;
  }
  const uint8_t* Table(int component);  // built on first use

 private:
  Ref<Function> functions_[4];
  Vector<uint8_t> tables_[4];
  uint8_t source_[4] = {};  // whose table each component uses: equal functions share one
  bool built_ = false;
  int32_t references_ = 0;
};

struct MaskPaint : Allocated {
  IRasterPaint paint;
  Ref<MaskPaint> next;

  void AddRef() { ++references_; }
  void Release() {
    if (--references_ <= 0) delete this;
  }

 private:
  int32_t references_ = 0;
};

// A paint whose values are the strength of what is painted through it.
struct SoftMask {
  IRasterPaint paint;  // may be empty
  FloatMatrix matrix;  // as given with the paint
  bool isShape = false;
  uint64_t setting = 0;  // another number each time that a mask is set

  explicit operator bool() const { return static_cast<bool>(paint); }
};

// How a graphics state colours what is painted.
struct PaintState {
  uint32_t options = 0;            // of the port
  IRasterPaint color;              // never empty when something is painted
  uint64_t colorSetting = 0;       // another number each time that a colour is set
  FloatMatrix colorMatrix;         // as given with the paint; without the paint's own
  bool colorAlphaIsShape = false;  // what the colour leaves out counts as untouched
  SoftMask softMask;
  SoftMask stencil;  // an image that the colour is painted through, besides the soft mask
  Ref<MaskPaint> masks;
  Ref<CTransfer> transfer;
  float alpha = 1;
  bool alphaIsShape = false;
  bool overprint = false;
  bool xorMode = false;
  int32_t blendMode = 0;  // BlendMode; others paint as Normal

  bool HasSoftMask() const { return softMask || stencil; }
  // Whether a colour simply covers what is below it, as far as its alpha says.
  bool IsPlain() const {
    return !HasSoftMask() && !masks && !overprint && !(options & OLMOptionPaintNothing) &&
           blendMode == static_cast<int32_t>(BlendMode::Normal);
  }
  uint8_t AlphaByte() const;  // together with that of a constant colour
};

// Everything that a port tells the painter.
struct PaintPort {
  const PlateOwner* plates = nullptr;
  BasePort* target = nullptr;
  PatternCache *patternCache = nullptr, *areaCache = nullptr, *fillCache = nullptr;
  const LinearizationTable* linearization = nullptr;
  uint64_t colorGeneration = 0;  // changes whenever the state's colour may have changed
  FloatMatrix currentMatrix;
  int halftoneX = 0, halftoneY = 0;
};

// Generations are unique in the process, so that a device that several ports draw into never takes
// the colour of one for another's.
uint64_t NewColorGeneration();

// Paints the colour of `state` in the intersection of `shape`, `clip` and, unless it is empty,
// `further`.
void SetupRasterPaint(RasDev& device, const IRasterPaint& shape, const IRasterPaint& clip,
                      const IRasterPaint& further, const PaintState& state, const PaintPort& port);

}  // namespace olm
