/*
 * Answers questions about the glyphs of one font under a fixed matrix, design vector, encoding and
 * direction. The handle locks an instance made without the matrix and applies the matrix to each
 * result itself. All handles are in one list, through which ForgetFont takes font and instance
 * from those of a dying font.
 */
#include "font_inst.h"

#include <algorithm>

#include "kerning.h"
#include "string_decoder.h"

namespace kerjet {
namespace {

constinit EngineLocal<LinkedList<KJFontInst, &KJFontInst::listLinks>> handles;

}  // namespace

KJFontInst::KJFontInst(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                       const KJEncoding* encoding, Direction direction)
    : font_(&font),
      matrix_(matrix ? *matrix : kIdentityMatrix),
      design_(CopyDesignVector(font, design)),
      encoding_(KeepEncoding(encoding)),
      direction_(direction),
      instance_(GetFontInst(font, nullptr, design)) {
  handles->PushFront(this);
}

KJFontInst::~KJFontInst() {
  if (auto* list = handles.IfMade()) list->Remove(this);
  // ReleaseFontInst also deletes the instance if it was detached and this was its last lock.
  ReleaseFontInst(instance_.Yield());
}

void KJFontInst::ForgetFont(const KJFontDict& font) noexcept {
  auto* list = handles.IfMade();
  if (!list) return;
  // Releasing an instance may delete a faux handler and with it another handle, so the link to the
  // next is read afterwards.
  for (KJFontInst* handle = list->Head(); handle; handle = list->Next(handle)) {
    if (handle->font_ != &font) continue;
    handle->font_ = nullptr;
    ReleaseFontInst(handle->instance_.Yield());
  }
}

KJFontDict& KJFontInst::Font() const { return UsableFont(font_); }

// A font that was rebuilt has a new instance.
FontInstanceCache& KJFontInst::Instance() {
  // The lock on a detached instance is given back before a new one is fetched. The design vector
  // comes from the handle's own copy, as the caller's pointer is not kept.
  KJFontDict& font = Font();
  if (!instance_ || instance_->IsDetached()) {
    ReleaseFontInst(instance_.Yield());
    instance_ = GetFontInst(font, nullptr, design_ ? design_->data() : nullptr);
  }
  return *instance_;
}

uint32_t KJFontInst::GlyphID(std::span<const uint8_t> text, size_t* used) {
  const auto decoded =
      GetStringDecoder(Font(), encoding_.get(), direction_ == Direction::Vertical)->Decode(text);
  if (used) *used = decoded.used;
  return decoded.glyph;
}

GlyphMetrics KJFontInst::Metrics(uint32_t glyph) {
  const auto [advance, origin] = Instance().GetGlyphMetrics(glyph, direction_);
  return {FixedDTransform(advance, matrix_), FixedDTransform(origin, matrix_)};
}

FixedBox KJFontInst::Bounds(uint32_t glyph) {
  return TransformBox(Instance().GetGlyphBounds(glyph, direction_), matrix_);
}

// Kern does not look at the direction itself, so callers ask here first.
bool KJFontInst::HasKerning() const {
  return direction_ == Direction::Horizontal && Font().Get<SFNTKernTable>(key::kj_sfntkerntable);
}

FixedPoint KJFontInst::Kern(uint32_t left, uint32_t right) const {
  // Without a table the adjustment is 0. Kerning is horizontal before the matrix is applied.
  const auto table = Font().Get<SFNTKernTable>(key::kj_sfntkerntable);
  return FixedDTransform({table ? table->Adjustment(left, right) : 0, 0}, matrix_);
}

}  // namespace kerjet
