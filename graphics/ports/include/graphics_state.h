// Graphics states: everything that drawing needs besides the target.
#pragma once

#include <memory>
#include <utility>

#include "path.h"
#include "raster_painter.h"
#include "run_buffer.h"
#include "stroke.h"

namespace olm {

class Clip;
class ClipPart;

// The flags of a transparency group.
inline constexpr uint32_t kGroupIsolated = 0x1, kGroupKnockout = 0x2;

// The graphics state of any port that has one. GSave copies all members, but the copy borrows the
// path and its runs, so it must be destroyed first. Only ports that make pixels fill in the raster
// paints.
class BaseGState : public Allocated, public PaintState {
 public:
  explicit BaseGState(const TransformMatrix& matrix);
  virtual ~BaseGState();
  virtual std::unique_ptr<BaseGState> Clone();

  // ---- Path; see DevicePath for what fails ----
  DevicePath& Path() { return path_; }  // after changes through it call one of the two below
  const DevicePath& Path() const { return path_; }
  void PathChanged() { pathChanged_ = strokeChanged_ = true; }
  void StrokeChanged() { strokeChanged_ = true; }

  virtual void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix, bool flag);
  // Null removes it. OLMInternalException for spaces other than Gray and Separation. An image paint with
  // the flag OLMImageMask is a stencil: it joins the alpha server until that is set or the state restored.
  virtual void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag);
  virtual void ResetClip() {}
  void SetTransfer(Ref<CTransfer> functions);
  void SetOptions(uint32_t now);  // a copy of the port's

  // Devices cache the converted colour as long as this number stays the same. `conversions` must be another number
  // whenever the port may convert colours in another way.
  uint64_t ColorGeneration(uint64_t conversions);

  // The paint's own matrix, then the one that was given with it.
  FloatMatrix ColorPaintMatrix() const;
  // Sets the line that makes the glyphs of a run bolder. `matrix` is the run's.
  void SetStrokeParams(const FloatMatrix& matrix);

  StrokeParams stroke;
  Ref<PaintServer> colorServer = GetDefaultColorServer();
  Ref<PaintServer> alphaServer, stencilServer;
  Ref<OLMObject> halftone;
  int32_t groupDepth = 0;
  uint32_t groupFlags = kGroupIsolated;

 protected:
  BaseGState(BaseGState& source) = default;

  DevicePath path_;
  bool pathChanged_ = true;
  bool strokeChanged_ = true;

 private:
  uint64_t colorGeneration_ = NewColorGeneration();
  uint64_t conversions_ = 0;  // under which colours of that generation are made
};

// The state of a raster port. It also has a clip, and caches the runs of the current path until the
// path changes.
class RasterGState final : public BaseGState {
 public:
  RasterGState(const TransformMatrix& matrix, ScanScratch& scratch);
  std::unique_ptr<BaseGState> Clone() override;

  void SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix, bool flag) override;
  void SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override;
  void ResetClip() override;

  // The run of the current path; null when the clip isn't valid. `within`: the only area that is needed, which lies in
  // the clip's bounds. `unclipped`: the run must hold the whole path, not only its part inside the clip.
  const Run* GetFillRun(FillRule rule, const Rect16* within, bool unclipped);
  bool HasFillRun(FillRule rule) const { return fillValid_ && !pathChanged_ && rule == fillRule_; }
  void SetFillRule(FillRule rule) {
    if (std::exchange(fillRule_, rule) != rule) fillValid_ = false;
  }
  FillRule LatestFillRule() const { return fillRule_; }
  const Run* GetStrokeRun(const Rect16* within, bool unclipped);
  bool HasStrokeRun() const { return strokeValid_ && !strokeChanged_; }
  StrokeParams::Shape GetStrokeShape(const Rect16& within) const {
    return stroke.GetShape(path_, within, GetStrokeOptions());
  }
  // The run of the path, or of its stroke, in a part of the clip's bounds. The state doesn't keep it.
  RunBuffer MakeRunIn(const Rect16& part, FillRule rule, bool byStroke) const;

  bool HasClip() const { return clipValid_; }  // else nothing is painted
  // The clip in an area, or in a larger one; null when the clip isn't valid. `devices` holds all devices that show the
  // clip. The result belongs to the state, and is valid until the clip changes or is asked for elsewhere.
  ClipPart* GetClip(const Rect16& area, const Rect16& devices);
  const Run* GetWholeClipRun();              // null likewise
  bool HasClipIn(const Rect16& area) const;  // whether the clip is already made there
  const Rect16& ClipBounds() const;          // hold all of the clip, and need none of it made

  // Clips by the current path, its stroke, or a run.
  void ClipToPath(FillRule rule, bool stroke);
  void ClipWithRun(const Run& run, const Rect16& devices);
  // Removes the clip's soft edges while a transparency group is drawn: they are applied once, when the group is
  // painted.
  void HardenClip();
  void InvalidateClip() { clipValid_ = false; }  // nothing is painted in this state any more

  void SetColorRasterPaint(const IRasterPaint& paint, const FloatMatrix& matrix, bool flag);
  void PushMaskPaint(const IRasterPaint& paint);
  void PopMaskPaint();

  StrokeOptions GetStrokeOptions() const;
  // Holds all pixels that the path touches, or its stroke.
  Rect16 PathReach(bool byStroke) const;

 private:
  RasterGState(RasterGState& source) = default;
  Rect16 RunBounds(const Rect16* within, bool unclipped);

  ScanScratch& scratch_;
  std::shared_ptr<Clip> clip_;
  std::shared_ptr<ClipPart> clipPart_;  // the part that was asked for last
  RunBuffer fill_, strokeRun_;
  FillRule fillRule_ = FillRule::NonZero;
  bool fillUnclipped_ = false, strokeUnclipped_ = false;
  bool clipValid_ = true, fillValid_ = false, strokeValid_ = false;
};

}  // namespace olm
