// Ports: whatever can be drawn on. A port takes the operations of a page in the order in which they
// are made; what it does with them is its class's business.
//
// Operations throw; the procs that clients call keep the error in the port. Null matrices have
// become the identity by here.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <span>

#include "color_converter.h"
#include "graphics_state.h"
#include "image.h"
#include "linearization_table.h"
#include "olm.h"
#include "olm_object.h"
#include "olm_text.h"
#include "paint_server.h"

namespace olm {

enum class PortType : int32_t { Raster = 0, DisplayList = 3, MultiPlex = 4, Resource = 7 };

class BasePort : public OLMObject, public PlateOwner {
 public:
  using CallbackDataDestructor = void(void* data);

  BasePort(PortType type, CallbackDataDestructor* destructor);
  ~BasePort() override;  // ends the callback data

  PortType GetPortType() const { return type_; }

  // The latest error that was recorded. The binder's silent error never is.
  const CZEVError& GetZEVError() const { return error_; }
  virtual void RecordError(const CZEVError& error);

  // ---- Plates ----
  virtual void DefineSpotColorPlate(Ref<ColorSpace> space);  // of other families: the process space
  void DefineSpotColorPlatesFrom(const BasePort& other);
  virtual void SetProcessColorSpace(Ref<ColorSpace> space);
  const Ref<ColorSpace>& GetProcessColorSpace() const { return processSpace_; }
  virtual bool IsSpotColorPlate(const char* colorant, bool isSpot) const;
  bool IsColorantPlate(const char* colorant, bool isSpot) const override;
  Ref<ColorSpace> GetColorantColorSpace(const char* colorant) const;
  bool IsSpotColorCs(const ColorSpace& space) const;
  std::span<const Ref<ColorSpace>> SpotColors() const { return plates_; }
  uint32_t PlateRevision() const { return plateRevision_; }  // another number after each change

  // The present graphics state; null for ports without one.
  BaseGState* GetGState() const { return state_; }
  virtual void* GetCallbackData() const { return callbackData; }

  // ---- Composed of the others ----
  virtual void Rect(float x0, float y0, float x1, float y1);
  virtual void Rotate(float degrees);
  virtual void Image(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags);
  virtual void ShowFloat(const OLMFloatTextRun* runs, const FloatMatrix& matrix, uint32_t mode);
  virtual void AddComment(int32_t, const void*, size_t) {}

  // ---- Options ----
  // `request` is OLMOptionsRead, Set, Add or Clear. Answers the options as they were before.
  virtual uint32_t PortOptions(int32_t request, uint32_t bits) = 0;

  // ---- Path ----
  virtual void NewPath() = 0;
  virtual void MoveTo(float x, float y) = 0;
  virtual void RMoveTo(float dx, float dy) = 0;
  virtual void LineTo(float x, float y) = 0;
  virtual void CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) = 0;
  virtual void CurveToV(float x2, float y2, float x3, float y3) = 0;
  virtual void ClosePath() = 0;
  virtual void HintedMoveTo(const OLMHintedPoint& to) = 0;
  virtual void HintedLineTo(const OLMHintedPoint& to) = 0;
  virtual void HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                             const OLMHintedPoint& to) = 0;

  // ---- State ----
  virtual void GSave() = 0;
  virtual void GRestore() = 0;
  virtual void Translate(float x, float y) = 0;
  virtual void Scale(float sx, float sy) = 0;
  virtual void Concat(const FloatMatrix& matrix) = 0;
  virtual void SetLineWidth(float width) = 0;
  virtual void SetLineDash(float phase, std::span<const float> dashes) = 0;
  virtual void SetMiterLimit(float limit) = 0;
  virtual void SetLineCap(int32_t cap) = 0;
  virtual void SetLineJoin(int32_t join) = 0;
  virtual void SetStrokeAdjust(bool adjust) = 0;
  virtual void SetOverPrint(bool overprint) = 0;
  virtual void SetBlendingMode(int32_t mode) = 0;
  virtual void SetFlat(float flatness) = 0;
  virtual void SetSmoothness(float smoothness) = 0;
  virtual void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                              bool flag) = 0;
  virtual void SetAlpha(float alpha, bool isShape) = 0;
  virtual void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) = 0;
  virtual void SetHalftone(Ref<OLMObject> halftone) = 0;
  virtual void SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                           Ref<Function> fourth) = 0;

  // ---- Painting and clipping ----
  virtual void Fill() = 0;
  virtual void EOFill() = 0;
  virtual void FillClip() = 0;
  virtual void Stroke() = 0;
  virtual void Clip() = 0;
  virtual void EOClip() = 0;
  virtual void StrokePathClip() = 0;
  virtual void ShadingFill(Ref<PaintServer> paint) = 0;
  virtual void Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) = 0;
  virtual void TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) = 0;
  virtual void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                      uint32_t flags) = 0;
  virtual void EndTransparencyGroup() = 0;

  int32_t textGridSize = 1;
  void* callbackData = nullptr;
  LinearizationTable linearization;

 protected:
  void SetGState(BaseGState* state) { state_ = state; }

 private:
  BaseGState* state_ = nullptr;
  PortType type_;
  CallbackDataDestructor* destructor_;
  CZEVError error_{static_cast<ZEVError*>(nullptr)};
  Ref<ColorSpace> processSpace_;
  Vector<Ref<ColorSpace>> plates_;  // Separations, at most 60
  uint32_t plateRevision_ = 0;
};

// Scope guard that pairs GSave with GRestore. A GRestore can fail, on a display list whose stream
// is full: that is thrown, unless another failure is on its way.
class SavedState {
 public:
  explicit SavedState(BasePort& port) : port_(port) { port.GSave(); }
  SavedState(const SavedState&) = delete;
  ~SavedState() noexcept(false) {
    try {
      port_.GRestore();
    } catch (...) {
      if (std::uncaught_exceptions() == failuresBefore_) throw;
    }
  }

 private:
  BasePort& port_;
  int failuresBefore_ = std::uncaught_exceptions();
};

// Scope guard that gives a port its options back.
class KeptOptions {
 public:
  explicit KeptOptions(BasePort& port)
      : port_(port), options_(port.PortOptions(OLMOptionsRead, 0)) {}
  KeptOptions(const KeptOptions&) = delete;
  ~KeptOptions() { port_.PortOptions(OLMOptionsSet, options_); }

 private:
  BasePort& port_;
  uint32_t options_;
};

// A port with a stack of graphics states. Its fills discard the path.
class GStatePort : public BasePort {
 public:
  GStatePort(PortType type, CallbackDataDestructor* destructor);
  ~GStatePort() override;

  BaseGState* GetGState() { return &State(); }
  const BaseGState* GetGState() const { return &State(); }
  uint32_t PortOptions(int32_t request, uint32_t bits) override;
  uint32_t GetPortOptions() const override { return options_; }

  void NewPath() final {
    Build([](DevicePath& path) { path.NewPath(); });
  }
  void MoveTo(float x, float y) final {
    Build([=](DevicePath& path) { path.MoveTo(x, y); });
  }
  void RMoveTo(float dx, float dy) final {
    Build([=](DevicePath& path) { path.RMoveTo(dx, dy); });
  }
  void LineTo(float x, float y) final {
    Build([=](DevicePath& path) { path.LineTo(x, y); });
  }
  void CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) final {
    Build([=](DevicePath& path) { path.CurveTo({x1, y1}, {x2, y2}, {x3, y3}); });
  }
  void CurveToV(float x2, float y2, float x3, float y3) final {
    Build([=](DevicePath& path) { path.CurveToV({x2, y2}, {x3, y3}); });
  }
  void ClosePath() final {
    Build([](DevicePath& path) { path.ClosePath(); });
  }
  void HintedMoveTo(const OLMHintedPoint& to) override;
  void HintedLineTo(const OLMHintedPoint& to) override;
  void HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                     const OLMHintedPoint& to) override;

  void GSave() override;
  void GRestore() override;  // the first state stays, and within a group that of its start
  void GRestoreAll();
  int StateLevel() const { return static_cast<int>(states_.size()); }  // 1: nothing is saved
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
  // SetFlat and SetSmoothness are ignored: curves and shadings are always as fine as pixels show.
  void SetFlat(float) override {}
  void SetSmoothness(float) override {}
  void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix, bool flag) override;
  void SetAlpha(float alpha, bool isShape) final {
    State().alpha = alpha;
    State().alphaIsShape = isShape;
  }
  void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override;
  void SetHalftone(Ref<OLMObject> halftone) override;
  void SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                   Ref<Function> fourth) override;

  void Fill() override { NewPath(); }
  void EOFill() override { NewPath(); }
  void FillClip() override { NewPath(); }
  void Stroke() override;
  void Clip() override {}
  void EOClip() override {}
  void StrokePathClip() override {}
  void ShadingFill(Ref<PaintServer> paint) override;
  void Show(const OLMTextRun*, const FloatMatrix&, uint32_t) override {}
  void TextClip(const OLMTextRun*, const FloatMatrix&, uint32_t) override {}
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override;
  void EndTransparencyGroup() override;  // brings back the state of its start

  // ---- What only ports with a state can say ----
  virtual void SetMatrix(const FloatMatrix& matrix);
  const FloatMatrix& GetMatrix() const;
  void InitClip();
  void MapPoint(FloatPoint& point) const;
  void InverseMapPoint(FloatPoint& point) const;
  void IteratePathSegs(PathSegmentSink& sink);
  virtual void SetXORMode(bool) {}

 protected:
  BaseGState& State() const {
    BaseGState* state = BasePort::GetGState();
    if (!state) [[unlikely]]  // the port is ending
      throw OLMInternalException();
    return *state;
  }
  void PushState(std::unique_ptr<BaseGState> state);

  // How many states and groups lie out of reach of GRestore and EndTransparencyGroup.
  struct Levels {
    int states = 1, groups = 0;
  };
  const Levels& Floor() const { return floor_; }
  virtual void DropGroupsAbove(int depth) noexcept;  // their states stay

  struct TextOutlines {
    FloatMatrix textMatrix;
    uint32_t mode;          // OLMShow...
    uint32_t options;       // OLMGlyphs..., for outlines in device space
    bool paints;            // else the outlines are left in the path
    bool hidesOverlaps;     // what is painted twice looks the same: each glyph can be by itself
    bool triesDeviceSpace;  // lets the servers fit the outlines to the device
    Rect16 cull;            // runs outside it are passed over
  };
  // Draws text as outlines. It starts at `origin`, in the text's space, which is then moved to
  // where the font servers end the text. False when a run had no exact outlines.
  bool DrawTextOutlines(const OLMTextRun* runs, const TextOutlines& how, OLMFixedPoint& origin);

 private:
  friend class HeldStates;

  template <typename Step>
  void Build(Step step) {
    BaseGState& state = State();
    step(state.Path());
    state.PathChanged();
  }
  void PopState();
  void StrokeGlyphs(const OLMTextRun& run, uint32_t mode);

  int OpenGroups() const { return static_cast<int>(outsideGroups_.size()); }
  int LeastLevel() const;  // of the states, which GRestore leaves

  Levels floor_;
  Vector<int> outsideGroups_;  // for each open group the level of the state that it began in
  Vector<std::unique_ptr<BaseGState>> states_;
  uint32_t options_;
};

// Scope guard around drawing that may not pair its GSaves and groups: it can't end what was open
// before, and what it leaves open is dropped.
class HeldStates {
 public:
  explicit HeldStates(GStatePort& port);
  HeldStates(const HeldStates&) = delete;
  ~HeldStates();

 private:
  GStatePort& port_;
  GStatePort::Levels outerFloor_;
};

// HeldStates with a graphics state of its own, as for a pattern's cell.
class SealedState {
 public:
  explicit SealedState(GStatePort& port) : own_(port), held_(port) {}

 private:
  SavedState own_;
  HeldStates held_;
};

}  // namespace olm
