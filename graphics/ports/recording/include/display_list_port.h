// The port that records: every operation becomes a record in a stream (record_format.h), and Play
// makes the same operations on another port.
#pragma once

#include <memory>

#include "olm_port_client.h"
#include "port.h"

namespace olm {

enum class Opcode : uint16_t;
class RecordStream;
struct KeptObjects;

class DispListPort : public BasePort {
 public:
  // The features that the recorded drawing uses. A pattern reports them for its cell.
  struct Usage {
    bool alpha = false;
    bool transparency = false;
    bool intermediateValues = false;
    bool nonNormalBlend = false;
    bool overprint = false;
  };

  // With `snapshotPaints` the samples of images and meshes are copied as they are recorded.
  DispListPort(zev::CZEVPositionableStream stream, bool snapshotPaints, bool dropComments);
  ~DispListPort() override;

  // Plays the stream from its start, without what is recorded meanwhile. An error that the target
  // returns is thrown; damaged records and lists that play one another without end throw
  // OLMInternalException. `comments` may be null.
  void Play(const PortClient& target, OLMCommentProc* comments);

  const Usage& Uses() const { return usage_; }
  int64_t RecordedBytes() const;
  // Adds what playing the list would show, as far as that can change.
  void AddContent(ContentDigest& digest) const;

  uint32_t PortOptions(int32_t, uint32_t) override { return 0; }
  uint32_t GetPortOptions() const override { return 0; }
  void AddComment(int32_t kind, const void* data, size_t length) override;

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
  void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix, bool flag) override;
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
  template <typename... Fields>
  void Record(Opcode opcode, const Fields&... fields);
  void RecordWithMatrix(Opcode opcode, uint32_t bits, std::span<const uint32_t> fields,
                        const FloatMatrix& matrix);
  void RecordHinted(Opcode opcode, std::initializer_list<const OLMHintedPoint*> points);
  uint32_t KeepPaint(const Ref<PaintServer>& paint);
  // Returns the paint that was recorded: `paint` or its snapshot.
  Ref<PaintServer> RecordPaint(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag,
                               uint32_t bits);
  Ref<PaintServer> RecordColor(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag);
  void RecordText(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t mode, uint32_t bits);

  Ref<RecordStream> stream_;
  std::unique_ptr<KeptObjects> kept_;
  Usage usage_;
  Vector<const PaintServer*> changingPaints_;  // held by `kept_`
  bool hasText_ = false;
  bool snapshotPaints_;
  bool dropComments_;
};

}  // namespace olm
