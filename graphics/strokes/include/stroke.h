// Stroking: what a graphics state says about lines, and the outline of a stroked path.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "path.h"
#include "run_buffer.h"

namespace olm {

enum class LineCap : int32_t { Butt, Round, Square };
enum class LineJoin : int32_t { Miter, Round, Bevel };

// Options of a port that reach the stroker.
struct StrokeOptions {
  bool antiAlias = false;
  bool noThin = false;  // hairlines are stroked like all lines
  bool hint = false;    // the width is tested without the pixel that scanning adds to it
};

struct StrokeMachinery;  // stroker and dasher, shared by a state and those saved from it

class StrokeParams {
 public:
  StrokeParams();

  // The setters return whether anything changed. Values out of range are replaced by valid ones.
  bool SetLineWidth(float width);
  bool SetLineDash(float phase, std::span<const float> dashes);  // an odd count is stored twice
  bool SetMiterLimit(float limit);
  bool SetLineCap(int32_t cap);
  bool SetLineJoin(int32_t join);
  bool SetStrokeAdjust(bool adjust);

  float lineWidth = 1;
  float miterLimit = 10;
  LineCap lineCap = LineCap::Butt;
  LineJoin lineJoin = LineJoin::Miter;
  bool strokeAdjust = true;
  float dashPhase = 0;
  Vector<float> dashes;  // empty: no dashing

  void GiveBack() const;  // frees the memory that is kept for the next stroke
  // How far the stroke of a path may reach beyond it in device space.
  FloatPoint Reach(const FloatMatrix& matrix) const;
  // The stroke of a path as a shape to fill, valid until the next stroke.
  struct Shape {
    const DevicePath& path;
    FillRule rule;
  };
  Shape GetShape(const DevicePath& path, const Rect16& clip, const StrokeOptions& options) const;
  // The pixels of the stroke of a path.
  void StrokeToRun(RunBuffer& run, const DevicePath& path, const Rect16& clip, ScanScratch& scratch,
                   const StrokeOptions& options, Columns columns = Columns::All) const;
  // Replaces the path by the outline of its stroke. When that fails, the path is left empty.
  void StrokePathInPlace(DevicePath& path, const StrokeOptions& options) const;
  // The outline in small shapes that may overlap. Each begins with a move. Points are relative to the origin
  // of the path.
  void StrokePathToSink(const DevicePath& path, const Rect16& clip, OLMFloatPathPointStream& sink,
                        const StrokeOptions& options) const;

 private:
  bool IsThin(const TransformMatrix& matrix, const StrokeOptions& options) const;
  bool IsDashVisible(const FloatMatrix& matrix, bool isThin) const;
  double HiddenGap(const FloatMatrix& matrix) const;
  bool TrimsDashes(const StrokeOptions& options) const;
  void Stroke(const DevicePath& path, const Rect16& clip, OLMFloatPathPointStream& sink,
              const StrokeOptions& options, bool closeShapes, size_t longest) const;

  std::shared_ptr<StrokeMachinery> machinery_;
};

}  // namespace olm
