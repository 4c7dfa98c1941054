#include "multiplex_port.h"

#include <algorithm>

namespace olm {
namespace {

using Methods = OLMPortMethods;

template <typename T>
ZEVContainer* Lend(const Ref<T>& object) {
  return object ? object->GetContainer() : nullptr;
}

const OLMMatrix* Lend(const FloatMatrix& matrix) {
  return reinterpret_cast<const OLMMatrix*>(&matrix);
}

}  // namespace

// ---- Members ----

bool MultiPlexPort::IsReachedFrom(ZEVContainer* port) const {
  const auto* multiplex = dynamic_cast<MultiPlexPort*>(FindContainerImpl(port, ObjectClass::Port));
  if (!multiplex) return false;
  return multiplex == this || std::ranges::any_of(multiplex->members_, [&](const COLMPort& member) {
           return IsReachedFrom(member.get());
         });
}

bool MultiPlexPort::AppendPort(COLMPort port) {
  if (IsReachedFrom(port.get())) return false;
  members_.push_back(std::move(port));
  return true;
}

bool MultiPlexPort::RemovePort(ZEVContainer* port) {
  for (size_t i = members_.size(); i-- > 0;) {
    if (members_[i].get() != port) continue;
    members_.erase(members_.begin() + i);
    return true;
  }
  return false;
}

// A member that is another component's may change the list while it is called.
template <auto Method, typename... Arguments>
void MultiPlexPort::Forward(Arguments... arguments) const {
  for (size_t i = members_.size(); i-- > 0;)
    if (i < members_.size()) members_[i].Call<Method>(arguments...);
}

uint32_t MultiPlexPort::PortOptions(int32_t request, uint32_t bits) {
  uint32_t before = 0;
  for (size_t i = members_.size(); i-- > 0;)
    if (i < members_.size()) before = members_[i].Call<&Methods::PortOptions>(request, bits);
  return before;
}

uint32_t MultiPlexPort::GetPortOptions() const {
  return members_.empty() ? 0 : members_[0].Call<&Methods::PortOptions>(OLMOptionsRead, 0u);
}

// ---- Path ----

void MultiPlexPort::NewPath() { Forward<&Methods::NewPath>(); }
void MultiPlexPort::MoveTo(float x, float y) { Forward<&Methods::MoveTo>(x, y); }
void MultiPlexPort::RMoveTo(float dx, float dy) { Forward<&Methods::RMoveTo>(dx, dy); }
void MultiPlexPort::LineTo(float x, float y) { Forward<&Methods::LineTo>(x, y); }
void MultiPlexPort::CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) {
  Forward<&Methods::CurveTo>(x1, y1, x2, y2, x3, y3);
}
void MultiPlexPort::CurveToV(float x2, float y2, float x3, float y3) {
  Forward<&Methods::CurveToV>(x2, y2, x3, y3);
}
void MultiPlexPort::ClosePath() { Forward<&Methods::ClosePath>(); }
void MultiPlexPort::HintedMoveTo(const OLMHintedPoint& to) { Forward<&Methods::HintedMoveTo>(&to); }
void MultiPlexPort::HintedLineTo(const OLMHintedPoint& to) { Forward<&Methods::HintedLineTo>(&to); }
void MultiPlexPort::HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                                  const OLMHintedPoint& to) {
  Forward<&Methods::HintedCurveTo>(&control1, &control2, &to);
}

// ---- State ----

void MultiPlexPort::GSave() { Forward<&Methods::GSave>(); }
void MultiPlexPort::GRestore() { Forward<&Methods::GRestore>(); }
void MultiPlexPort::Translate(float x, float y) { Forward<&Methods::Translate>(x, y); }
void MultiPlexPort::Scale(float sx, float sy) { Forward<&Methods::Scale>(sx, sy); }
void MultiPlexPort::Concat(const FloatMatrix& matrix) { Forward<&Methods::Concat>(Lend(matrix)); }
void MultiPlexPort::SetLineWidth(float width) { Forward<&Methods::SetLineWidth>(width); }
void MultiPlexPort::SetLineDash(float phase, std::span<const float> dashes) {
  Forward<&Methods::SetLineDash>(phase, static_cast<int32_t>(dashes.size()), dashes.data());
}
void MultiPlexPort::SetMiterLimit(float limit) { Forward<&Methods::SetMiterLimit>(limit); }
void MultiPlexPort::SetLineCap(int32_t cap) { Forward<&Methods::SetLineCap>(cap); }
void MultiPlexPort::SetLineJoin(int32_t join) { Forward<&Methods::SetLineJoin>(join); }
void MultiPlexPort::SetStrokeAdjust(bool adjust) { Forward<&Methods::SetStrokeAdjust>(adjust); }
void MultiPlexPort::SetOverPrint(bool overprint) { Forward<&Methods::SetOverPrint>(overprint); }
void MultiPlexPort::SetBlendingMode(int32_t mode) { Forward<&Methods::SetBlendingMode>(mode); }
void MultiPlexPort::SetFlat(float flatness) { Forward<&Methods::SetFlat>(flatness); }
void MultiPlexPort::SetSmoothness(float smoothness) {
  Forward<&Methods::SetSmoothness>(smoothness);
}
void MultiPlexPort::SetColorServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  Forward<&Methods::SetColorServer>(Lend(paint), Lend(matrix), flag);
}
void MultiPlexPort::SetAlpha(float alpha, bool isShape) {
  Forward<&Methods::SetAlpha>(alpha, isShape);
}
void MultiPlexPort::SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  Forward<&Methods::SetAlphaServer>(Lend(paint), Lend(matrix), flag);
}
void MultiPlexPort::SetHalftone(Ref<OLMObject> halftone) {
  Forward<&Methods::SetHalftone>(Lend(halftone));
}
void MultiPlexPort::SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                                Ref<Function> fourth) {
  Forward<&Methods::SetTransfer>(Lend(first), Lend(second), Lend(third), Lend(fourth));
}

// ---- Painting and clipping ----

void MultiPlexPort::Fill() { Forward<&Methods::Fill>(); }
void MultiPlexPort::EOFill() { Forward<&Methods::EOFill>(); }
void MultiPlexPort::FillClip() { Forward<&Methods::FillClip>(); }
void MultiPlexPort::Stroke() { Forward<&Methods::Stroke>(); }
void MultiPlexPort::Clip() { Forward<&Methods::Clip>(); }
void MultiPlexPort::EOClip() { Forward<&Methods::EOClip>(); }
void MultiPlexPort::StrokePathClip() { Forward<&Methods::StrokePathClip>(); }
void MultiPlexPort::ShadingFill(Ref<PaintServer> paint) {
  Forward<&Methods::ShadingFill>(Lend(paint));
}
void MultiPlexPort::Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  Forward<&Methods::Show>(runs, flags, Lend(matrix));
}
void MultiPlexPort::TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  Forward<&Methods::TextClip>(runs, flags, Lend(matrix));
}
void MultiPlexPort::StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                           uint32_t flags) {
  const OLMRect rect{bounds.left, bounds.top, bounds.right, bounds.bottom};
  Forward<&Methods::StartTransparencyGroup>(&rect, Lend(space), (flags & kGroupIsolated) != 0,
                                            (flags & kGroupKnockout) != 0);
}
void MultiPlexPort::EndTransparencyGroup() { Forward<&Methods::EndTransparencyGroup>(); }

}  // namespace olm
