// A port that draws on several ports at once: every operation goes to each member through its
// procs, to the newest first. An error that a member returns is thrown, and the older members don't
// get the call. Plates, comments and callback data stay with this port.
#pragma once

#include "olm_port_client.h"
#include "port.h"

namespace olm {

class MultiPlexPort : public BasePort {
 public:
  MultiPlexPort() : BasePort(PortType::MultiPlex, nullptr) {}

  bool AppendPort(COLMPort port);       // false when this port would come to contain itself
  bool RemovePort(ZEVContainer* port);  // the newest member of that handle; false without one

  uint32_t PortOptions(int32_t request, uint32_t bits) override;  // answers for the oldest member
  uint32_t GetPortOptions() const override;

  void NewPath() override;
  void MoveTo(float x, float y) override;
  void RMoveTo(float dx, float dy) override;
  void LineTo(float x, float y) override;
  void CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) override;
  void CurveToV(float x2, float y2, float x3, float y3) override;
  void ClosePath() override;
  void HintedMoveTo(const OLMHintedPoint& to) override;
  void HintedLineTo(const OLMHintedPoint& to) override;
  void HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                     const OLMHintedPoint& to) override;

  void GSave() override;
  void GRestore() override;
  void Translate(float x, float y) override;
  void Scale(float sx, float sy) override;
  void Concat(const FloatMatrix& matrix) override;
  void SetLineWidth(float width) override;
  void SetLineDash(float phase, std::span<const float> dashes) override;
  void SetMiterLimit(float limit) override;
  void SetLineCap(int32_t cap) override;
  void SetLineJoin(int32_t join) override;
  void SetStrokeAdjust(bool adjust) override;
  void SetOverPrint(bool overprint) override;
  void SetBlendingMode(int32_t mode) override;
  void SetFlat(float flatness) override;
  void SetSmoothness(float smoothness) override;
  void SetColorServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override;
  void SetAlpha(float alpha, bool isShape) override;
  void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override;
  void SetHalftone(Ref<OLMObject> halftone) override;
  void SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                   Ref<Function> fourth) override;

  void Fill() override;
  void EOFill() override;
  void FillClip() override;
  void Stroke() override;
  void Clip() override;
  void EOClip() override;
  void StrokePathClip() override;
  void ShadingFill(Ref<PaintServer> paint) override;
  void Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override;
  void TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override;
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override;
  void EndTransparencyGroup() override;

 private:
  bool IsReachedFrom(ZEVContainer* port) const;
  template <auto Method, typename... Arguments>
  void Forward(Arguments... arguments) const;

  Vector<COLMPort> members_;  // the oldest first
};

}  // namespace olm
