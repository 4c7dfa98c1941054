// The builder's interpreter of Type 2 charstrings. A run yields the glyph in flat form, and on the
// way notes how its code is put together from subroutines. All of it throws DamagedData.
#pragma once

#include <optional>
#include <span>

#include "cff_font_set.h"
#include "flat_glyph.h"
#include "type2_calculator.h"

namespace kerjet {

struct UsedSubr;

// Source bytes, and the subroutine that is called after them, if any. Neither the call nor a
// `return` is among the bytes.
struct CodeSegment {
  platform::ByteView bytes;
  UsedSubr* callee = nullptr;
};
using SegmentList = Vector<CodeSegment>;

struct UsedSubr {
  SegmentList segments;
  bool global = false;
  bool returns = false;  // else it ends the glyph
  int levels = 0;        // of nested calls, with this one; 0 until all segments are noted
  size_t calls = 0;      // places that call it

  // Decided by the builder.
  std::optional<size_t> size;
  std::optional<int32_t> newOperand;  // none: it is inlined
};

struct SubrSet {
  CffIndex source;
  Map<uint32_t, UsedSubr> used;
};

class Type2Runner {
 public:
  explicit Type2Runner(SubrSet& globalSubrs) : globalSubrs_(globalSubrs) {}

  // Without `segments` no subroutine is noted as used.
  FlatGlyph CFFBuilderRunCharstring(platform::ByteView code, SubrSet& localSubrs,
                                    SegmentList* segments);

  // Runs the two programs that turn a user's design vector into the masters' weights.
  void SetDesign(size_t masters, size_t transientSize, std::span<const double> userDesign,
                 platform::ByteView ndv, platform::ByteView cdv) {
    calculator_.SetDesign(masters, transientSize, userDesign, ndv, cdv);
  }
  std::span<const double> Weights() const { return calculator_.Weights(); }

  // Met so far: a call whose number was computed, and a local call from a global subroutine.
  bool hasComputedCalls = false;
  bool globalsCallLocals = false;

 private:
  bool Run(platform::ByteView code, SegmentList* segments, bool inGlobal, int depth);
  bool CallSubr(bool global, CodeSegment* segment, int depth);
  void Draw(CharOp op, CharstringReader& reader);
  void AddStems(bool vertical);
  void AddPath(CharOp op);
  void TakeWidth(bool present);

  SubrSet& globalSubrs_;
  SubrSet* localSubrs_ = nullptr;
  Type2Calculator calculator_{kType2StackLimit};
  Vector<double>& stack_ = calculator_.Stack();

  FlatGlyph glyph_;
  double x_ = 0, y_ = 0;
  size_t steps_ = 0;
};

}  // namespace kerjet
