// The bytes of a display list: records without a header, up to the end of the stream.
//
// Every field is a little-endian 32-bit word: an integer, a float, or the id of an object that the
// recording port keeps (kept_objects.h; 0 is none). A record is a word
//
//     bits 0-15   Opcode
//     bits 16-19  RecordBits
//
// and the payload that is noted beside its opcode. A matrix is a, b, c, d, tx, ty.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "olm.h"
#include "olm_text.h"

namespace olm {

static_assert(std::endian::native == std::endian::little, "words are written as they lie");

enum class Opcode : uint16_t {
  Comment,  // kind, length, bytes
  NewPath,
  ClosePath,
  MoveTo,         // x, y
  RMoveTo,        // dx, dy
  LineTo,         // x, y
  CurveTo,        // three points
  CurveToV,       // two points
  HintedMoveTo,   // length, hinted point
  HintedLineTo,   // the same
  HintedCurveTo,  // three times the same
  Clip,
  EOClip,
  StrokePathClip,
  GSave,
  GRestore,
  Concat,         // matrix
  Scale,          // sx, sy
  Translate,      // tx, ty
  SetLineWidth,   // width
  SetLineDash,    // phase, count, dashes
  SetLineCap,     // cap
  SetLineJoin,    // join
  SetMiterLimit,  // limit
  SetOverPrint,   // flag
  Fill,
  EOFill,
  Stroke,
  SetPaint,                // flag, [matrix], paint, [samples: see paint_snapshots.cpp]
  SetAlpha,                // alpha, flag
  StartTransparencyGroup,  // bounds, colour space, group flags
  EndTransparencyGroup,
  SetBlendingMode,  // mode
  FillClip,
  SetTransfer,      // four functions
  SetHalftone,      // halftone
  Text,             // mode, count, [matrix]; for each run a TextRecord, its data, its design vector
  SetFlat,          // flatness
  SetSmoothness,    // smoothness
  ShadingFill,      // paint
  SetStrokeAdjust,  // flag
};

enum RecordBits : uint32_t {
  kOpcodeMask = 0xFFFF,
  kHasMatrix = 0x10000,    // SetPaint and Text; without it the matrix is the identity
  kAlphaServer = 0x20000,  // SetPaint: of the soft mask, not of the colour
  kHasSnapshot = 0x40000,  // SetPaint: the samples of an image follow
  kTextClip = 0x80000,     // Text: TextClip, not Show
};

// An OLMTextRun without its pointers.
struct TextRecord {
  uint32_t next = 0;
  uint32_t font = 0;  // the id of font, encoding and font server together
  uint32_t encoding = 0;
  uint32_t server = 0;
  uint32_t data = 0;
  int32_t dataLength = 0;
  OLMFixedMatrix matrix = {};
  uint32_t designVector = 0;
  int32_t designCount = 0;
  uint32_t flags = 0;
  OLMFixed originX = 0, originY = 0;
};
static_assert(sizeof(TextRecord) == 68);

// An OLMHintedPoint begins with these words; entries of 16 bytes follow.
struct HintedPointHeader {
  uint32_t point[2];
  int32_t entries;

  int64_t PointBytes() const { return int64_t{16} * entries + int64_t{sizeof *this}; }
};

}  // namespace olm
