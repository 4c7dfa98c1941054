/*
 * Keeps a list of port handles and turns each C++ drawing call into one proc call per handle. Make
 * hands out a ForwardingPort; its overrides turn references, spans and Refs into the pointers and
 * plain values that the procs take, and Forward walks the list with them. Those pointers lead into
 * the caller's arguments or into locals, so they hold only while the call lasts. AppendPort
 * refuses a port that would close a circle; the search in IsReachedFrom and the forwarding through
 * nested multiplex ports need that to come to an end.
 */
#include "multiplex_port.h"

#include <algorithm>
#include <ranges>

namespace olm {
namespace {

using Methods = OLMPortMethods;

// A plain pointer for a proc: the caller's Ref is what keeps the object alive until Forward
// returns.
template <typename T>
ZEVContainer* Lend(const Ref<T>& object) {
  return object ? object->GetContainer() : nullptr;
}

// No copy is made: the proc reads the caller's matrix in place, which needs FloatMatrix to have
// the same layout as OLMMatrix.
const OLMMatrix* Lend(const FloatMatrix& matrix) {
  return reinterpret_cast<const OLMMatrix*>(&matrix);
}

}  // namespace

// ---- Members ----

bool MultiPlexPort::IsReachedFrom(ZEVContainer* port) const {
  const auto* multiplex = dynamic_cast<MultiPlexPort*>(FindContainerImpl(port, ObjectClass::Port));
  // A port of another kind has no members to search, so the recursion ends there.
  if (!multiplex) return false;
  // With B a member of A, B.AppendPort(A) comes here with A's handle, finds B among A's members
  // and is refused.
  return multiplex == this || std::ranges::any_of(multiplex->members_, [&](const COLMPort& member) {
           return IsReachedFrom(member.get());
         });
}

bool MultiPlexPort::AppendPort(COLMPort port) {
  if (IsReachedFrom(port.get())) return false;
  // The check looks only for circles, so the same port can be added twice and then gets each
  // operation twice.
  members_.push_back(std::move(port));
  return true;
}

bool MultiPlexPort::RemovePort(ZEVContainer* port) {
  // The decrement sits in the condition because an unsigned index can't go below 0. With members
  // A, B, A, removing A takes out the one at index 2 and leaves A, B.
  for (size_t i = members_.size(); i-- > 0;) {
    if (members_[i].get() != port) continue;
    members_.erase(members_.begin() + i);
    return true;
  }
  return false;
}

// While a member is called the list can't change: AppendPort and RemovePort are refused.
template <auto Method, typename... Arguments>
void MultiPlexPort::Forward(Arguments... arguments) const {
  // The arguments are passed on without being moved, so that each member gets the same values.
  for (const COLMPort& member : std::views::reverse(members_)) member.Call<Method>(arguments...);
}

uint32_t MultiPlexPort::PortOptions(int32_t request, uint32_t bits) {
  // Each member gets the request, and the answer of the last one called remains. With A added
  // before B, B is asked first and A's answer is returned; without members it is 0.
  uint32_t before = 0;
  for (const COLMPort& member : std::views::reverse(members_))
    before = member.Call<&Methods::PortOptions>(request, bits);
  return before;
}

uint32_t MultiPlexPort::GetPortOptions() const {
  // Asks the member whose answer PortOptions would return, so that both agree.
  return members_.empty() ? 0 : members_[0].Call<&Methods::PortOptions>(OLMOptionsRead, 0u);
}

namespace {

// The drawing operations, each a call of the proc of the same name.
class ForwardingPort final : public MultiPlexPort {
  // ---- Path ----

  void NewPath() override { Forward<&Methods::NewPath>(); }
  void MoveTo(float x, float y) override { Forward<&Methods::MoveTo>(x, y); }
  void RMoveTo(float dx, float dy) override { Forward<&Methods::RMoveTo>(dx, dy); }
  void LineTo(float x, float y) override { Forward<&Methods::LineTo>(x, y); }
  void CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) override {
    Forward<&Methods::CurveTo>(x1, y1, x2, y2, x3, y3);
  }
  void CurveToV(float x2, float y2, float x3, float y3) override {
    Forward<&Methods::CurveToV>(x2, y2, x3, y3);
  }
  void ClosePath() override { Forward<&Methods::ClosePath>(); }
  // A hinted point has a varying number of entries behind its header, so it goes on by address; a
  // copy of the struct could lose them.
  void HintedMoveTo(const OLMHintedPoint& to) override { Forward<&Methods::HintedMoveTo>(&to); }
  void HintedLineTo(const OLMHintedPoint& to) override { Forward<&Methods::HintedLineTo>(&to); }
  void HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                     const OLMHintedPoint& to) override {
    Forward<&Methods::HintedCurveTo>(&control1, &control2, &to);
  }

  // ---- State ----

  void GSave() override { Forward<&Methods::GSave>(); }
  void GRestore() override { Forward<&Methods::GRestore>(); }
  void Translate(float x, float y) override { Forward<&Methods::Translate>(x, y); }
  void Scale(float sx, float sy) override { Forward<&Methods::Scale>(sx, sy); }
  void Concat(const FloatMatrix& matrix) override { Forward<&Methods::Concat>(Lend(matrix)); }
  void SetLineWidth(float width) override { Forward<&Methods::SetLineWidth>(width); }
  void SetLineDash(float phase, std::span<const float> dashes) override {
    // An empty span gives the count 0, and its pointer may then be null.
    Forward<&Methods::SetLineDash>(phase, static_cast<int32_t>(dashes.size()), dashes.data());
  }
  void SetMiterLimit(float limit) override { Forward<&Methods::SetMiterLimit>(limit); }
  void SetLineCap(int32_t cap) override { Forward<&Methods::SetLineCap>(cap); }
  void SetLineJoin(int32_t join) override { Forward<&Methods::SetLineJoin>(join); }
  void SetStrokeAdjust(bool adjust) override { Forward<&Methods::SetStrokeAdjust>(adjust); }
  void SetOverPrint(bool overprint) override { Forward<&Methods::SetOverPrint>(overprint); }
  void SetBlendingMode(int32_t mode) override { Forward<&Methods::SetBlendingMode>(mode); }
  void SetFlat(float flatness) override { Forward<&Methods::SetFlat>(flatness); }
  void SetSmoothness(float smoothness) override { Forward<&Methods::SetSmoothness>(smoothness); }
  void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                      bool flag) override {
    Forward<&Methods::SetColorServer>(Lend(paint), Lend(matrix), flag);
  }
  void SetAlpha(float alpha, bool isShape) override { Forward<&Methods::SetAlpha>(alpha, isShape); }
  void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override {
    Forward<&Methods::SetAlphaServer>(Lend(paint), Lend(matrix), flag);
  }
  void SetHalftone(Ref<OLMObject> halftone) override {
    Forward<&Methods::SetHalftone>(Lend(halftone));
  }
  void SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                   Ref<Function> fourth) override {
    // Each of the four may be null on its own and then becomes a null handle.
    Forward<&Methods::SetTransfer>(Lend(first), Lend(second), Lend(third), Lend(fourth));
  }

  // ---- Painting and clipping ----

  void Fill() override { Forward<&Methods::Fill>(); }
  void EOFill() override { Forward<&Methods::EOFill>(); }
  void FillClip() override { Forward<&Methods::FillClip>(); }
  void Stroke() override { Forward<&Methods::Stroke>(); }
  void Clip() override { Forward<&Methods::Clip>(); }
  void EOClip() override { Forward<&Methods::EOClip>(); }
  void StrokePathClip() override { Forward<&Methods::StrokePathClip>(); }
  void ShadingFill(Ref<PaintServer> paint) override { Forward<&Methods::ShadingFill>(Lend(paint)); }
  void Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override {
    // The text procs take the flags before the matrix, the other way round than this method.
    Forward<&Methods::Show>(runs, flags, Lend(matrix));
  }
  void TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override {
    Forward<&Methods::TextClip>(runs, flags, Lend(matrix));
  }
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override {
    const OLMRect rect{bounds.left, bounds.top, bounds.right, bounds.bottom};
    // The proc takes a separate truth value for each of the two properties; other bits of `flags`
    // aren't passed on.
    Forward<&Methods::StartTransparencyGroup>(&rect, Lend(space), (flags & kGroupIsolated) != 0,
                                              (flags & kGroupKnockout) != 0);
  }
  void EndTransparencyGroup() override { Forward<&Methods::EndTransparencyGroup>(); }
};

}  // namespace

// ForwardingPort is local to this file and the base constructor is protected, so other code gets
// its instances here.
Ref<MultiPlexPort> MultiPlexPort::Make() { return New<ForwardingPort>(); }

}  // namespace olm
